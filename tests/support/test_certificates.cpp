/*
 * Makes X.509 certificates in memory with OpenSSL, each with a new P-256 key, and writes them as
 * PEM. The constructor fills in the fields, takes the issuer's name and signs with the issuer's
 * key. The issuer is used only during construction and may be gone afterwards.
 */
#include "tests/support/test_certificates.h"

#include <openssl/evp.h>
#include <openssl/pem.h>
#include <openssl/x509v3.h>

#include <atomic>
#include <cstdio>

namespace {

// X509_add_ext stores a copy, so the extension is freed here; -1 puts it behind those already
// there.
void AddExtension(X509* certificate, int kind, const std::string& value) {
  X509_EXTENSION* const extension = X509V3_EXT_conf_nid(nullptr, nullptr, kind, value.c_str());
  X509_add_ext(certificate, extension, -1);
  X509_EXTENSION_free(extension);
}

}  // namespace

TestCertificate::TestCertificate(const Order& order)
    : key_(EVP_EC_gen("P-256"), EVP_PKEY_free), certificate_(X509_new(), X509_free) {
  constexpr long kDay = 86400;
  static std::atomic<long> serial{1};
  X509* const made = certificate_.get();
  // Versions count from zero: 2 means version 3, the one that has extensions.
  X509_set_version(made, 2);
  ASN1_INTEGER_set(X509_get_serialNumber(made), serial++);
  // Starting ten days back lets a certificate with daysLeft = -1 have run from ten days ago until
  // yesterday.
  X509_gmtime_adj(X509_getm_notBefore(made), -10 * kDay);
  X509_gmtime_adj(X509_getm_notAfter(made), order.daysLeft * kDay);
  X509_set_pubkey(made, key_.get());
  X509_NAME_add_entry_by_txt(X509_get_subject_name(made), "CN", MBSTRING_ASC,
                             reinterpret_cast<const unsigned char*>(order.name.c_str()), -1, -1, 0);
  const TestCertificate& issuer = order.issuer ? *order.issuer : *this;
  // Without an issuer this copies the certificate's own subject, which must be set by now.
  X509_set_issuer_name(made, X509_get_subject_name(issuer.certificate_.get()));
  AddExtension(made, NID_basic_constraints, order.isAuthority ? "critical,CA:TRUE" : "CA:FALSE");
  if (!order.isAuthority) AddExtension(made, NID_subject_alt_name, "DNS:" + order.name);
  // The signature covers all fields above, so it comes last.
  X509_sign(made, issuer.key_.get(), EVP_sha256());
}

void TestCertificate::Write(const std::filesystem::path& certificate) const {
  std::FILE* const file = std::fopen(certificate.c_str(), "w");
  PEM_write_X509(file, certificate_.get());
  std::fclose(file);
}

void TestCertificate::WriteWithKey(const std::filesystem::path& path) const {
  std::FILE* const file = std::fopen(path.c_str(), "w");
  PEM_write_X509(file, certificate_.get());
  // No cipher is given, so the key is written unencrypted and loads without a password.
  PEM_write_PrivateKey(file, key_.get(), nullptr, nullptr, 0, nullptr, nullptr);
  std::fclose(file);
}
