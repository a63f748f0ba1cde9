#include "vod/aes_cbc.h"

#include <openssl/evp.h>

#include <stdexcept>

namespace vod {
namespace {

EVP_CIPHER_CTX* Context(void* context) { return static_cast<EVP_CIPHER_CTX*>(context); }

}  // namespace

AesCbcDecryptor::AesCbcDecryptor(const AesKey& key)
    : context_(EVP_CIPHER_CTX_new(), [](void* context) { EVP_CIPHER_CTX_free(Context(context)); }) {
  if (!context_ || !EVP_DecryptInit_ex(Context(context_.get()), EVP_aes_128_cbc(), nullptr,
                                       key.data(), nullptr)) {
    throw std::runtime_error("The cryptographic library has no AES-128");
  }
}

void AesCbcDecryptor::Decrypt(std::span<const u8, 16> initialVector, std::span<const u8> in,
                              u8* out) {
  EVP_CIPHER_CTX* context = Context(context_.get());
  int written = 0;
  // Padding is on again after each start.
  if (!EVP_DecryptInit_ex(context, nullptr, nullptr, nullptr, initialVector.data()) ||
      !EVP_CIPHER_CTX_set_padding(context, 0) ||
      !EVP_DecryptUpdate(context, out, &written, in.data(), static_cast<int>(in.size())) ||
      written != static_cast<int>(in.size())) {
    throw std::runtime_error("AES decryption failed");
  }
}

}  // namespace vod
