// How the console signs what other consoles may want to check: ECDSA over the binary curve
// sect233r1 with SHA-1, and the console's own form of certificates.
//
// Every console has a key of its own. The player's comes from a dump ("keys.bin" in the root of the
// flash file system); without one this installation makes itself a key and keeps it. Any thread.
#pragma once

#include <array>
#include <filesystem>
#include <optional>
#include <span>
#include <string>

#include "platform/types.h"

namespace WiiEsCrypto {

using PrivateKey = std::array<u8, 30>;  // big-endian
using PublicKey = std::array<u8, 60>;   // X, then Y
using Signature = std::array<u8, 60>;   // r, then s
using Certificate = std::array<u8, 384>;

struct Identity {
  u32 deviceId = 0;
  u32 caId = 0;  // who vouches for the console: authority, and its signer
  u32 msId = 0;
  u32 keyId = 0;
  PrivateKey privateKey{};
  Signature signature{};  // the signer's, for the certificate of the console
};

// Found once per process.
const Identity& CurrentIdentity();
std::optional<Identity> LoadIdentityFromNand(const std::filesystem::path& root);
// Empty when the file can't be read, is too short, or has nothing where the key or a number
// belongs.
std::optional<Identity> LoadIdentityFromKeysBin(const std::filesystem::path& path);

Certificate GetDeviceCertificate(const Identity& identity);

struct SignedData {
  Signature signature;
  Certificate certificate;  // of the key that signed, vouched for by the console's
};
SignedData Sign(u64 titleId, std::span<const u8> data, const Identity& identity);

PublicKey PrivToPub(const PrivateKey& key);
Signature SignMessage(const PrivateKey& key, std::span<const u8> message);

std::string Hex16(u64 value);

}  // namespace WiiEsCrypto
