#include "vod/sha1.h"

#include <openssl/evp.h>

#include <stdexcept>

namespace vod {
namespace {

EVP_MD_CTX* Context(void* context) { return static_cast<EVP_MD_CTX*>(context); }

}  // namespace

Sha1::Sha1()
    : context_(EVP_MD_CTX_new(), [](void* context) { EVP_MD_CTX_free(Context(context)); }) {
  if (!context_ || !EVP_DigestInit_ex(Context(context_.get()), EVP_sha1(), nullptr)) {
    throw std::runtime_error("The cryptographic library has no SHA-1");
  }
}

Sha1Digest Sha1::Of(std::span<const u8> bytes) {
  EVP_MD_CTX* context = Context(context_.get());
  Sha1Digest digest;
  if (!EVP_DigestInit_ex(context, nullptr, nullptr) ||
      !EVP_DigestUpdate(context, bytes.data(), bytes.size()) ||
      !EVP_DigestFinal_ex(context, digest.data(), nullptr)) {
    throw std::runtime_error("SHA-1 failed");
  }
  return digest;
}

}  // namespace vod
