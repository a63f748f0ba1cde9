// Certificates for servers of tests, made on the spot.
#pragma once

#include <filesystem>
#include <memory>
#include <string>

struct x509_st;
struct evp_pkey_st;

class TestCertificate {
 public:
  struct Order {
    std::string name;                         // a host's, or an authority's
    const TestCertificate* issuer = nullptr;  // null: it vouches for itself
    bool isAuthority = false;
    int daysLeft = 1;  // negative: expired
  };
  explicit TestCertificate(const Order& order);

  // PEM files. The key's one holds the certificate, too.
  void Write(const std::filesystem::path& certificate) const;
  void WriteWithKey(const std::filesystem::path& file) const;

 private:
  std::shared_ptr<evp_pkey_st> key_;
  std::shared_ptr<x509_st> certificate_;
};
