#include "ios/console_signature.h"

#include <cryptopp/eccrypto.h>
#include <cryptopp/oids.h>
#include <cryptopp/osrng.h>
#include <fmt/format.h>

#include <algorithm>
#include <stdexcept>
#include <string_view>

#include "config/config_places.h"
#include "ios/nand_log.h"
#include "ios/nand_root.h"
#include "platform/atomic_file.h"
#include "platform/big_endian.h"

namespace WiiEsCrypto {
namespace {

namespace fs = std::filesystem;
using Ecdsa = CryptoPP::ECDSA<CryptoPP::EC2N, CryptoPP::SHA1>;

// ---- The file with a console's keys

constexpr size_t kKeysSize = 1024;
enum KeysOffset : size_t {
  kDeviceId = 0x124,
  kPrivateKey = 0x128,
  kMsId = 0x200,
  kCaId = 0x204,
  kKeyId = 0x208,
  kSignature = 0x20C,
};

std::string KeysFile(const Identity& identity) {
  std::string bytes(kKeysSize, '\0');
  StoreBigEndian(&bytes[kDeviceId], identity.deviceId);
  StoreBigEndian(&bytes[kMsId], identity.msId);
  StoreBigEndian(&bytes[kCaId], identity.caId);
  StoreBigEndian(&bytes[kKeyId], identity.keyId);
  std::ranges::copy(identity.privateKey, &bytes[kPrivateKey]);
  std::ranges::copy(identity.signature, &bytes[kSignature]);
  return bytes;
}

// ---- Certificates

enum CertificateOffset : size_t {
  kSignatureType = 0,
  kSignaturePlace = 4,
  kIssuer = 128,  // what is signed begins here
  kKeyType = 192,
  kName = 196,
  kKeyNumber = 260,
  kPublicKey = 264,
};

Certificate MakeCertificate(std::string_view issuer, std::string_view name, u32 keyId,
                            const PublicKey& key) {
  constexpr u32 kEllipticSignature = 0x00010002;
  constexpr u32 kEllipticKey = 2;
  Certificate certificate{};
  StoreBigEndian(&certificate[kSignatureType], kEllipticSignature);
  std::ranges::copy(issuer, &certificate[kIssuer]);
  StoreBigEndian(&certificate[kKeyType], kEllipticKey);
  std::ranges::copy(name, &certificate[kName]);
  StoreBigEndian(&certificate[kKeyNumber], keyId);
  std::ranges::copy(key, &certificate[kPublicKey]);
  return certificate;
}

std::span<const u8> SignedPart(const Certificate& certificate) {
  return std::span(certificate).subspan(kIssuer);
}

std::string SignerName(const Identity& identity) {
  return fmt::format("Root-CA{:08x}-MS{:08x}", identity.caId, identity.msId);
}

std::string DeviceName(const Identity& identity) {
  return fmt::format("NG{:08x}", identity.deviceId);
}

// ---- Keys

CryptoPP::AutoSeededRandomPool& Random() {
  static thread_local CryptoPP::AutoSeededRandomPool t_random;
  return t_random;
}

const CryptoPP::DL_GroupParameters_EC<CryptoPP::EC2N>& Curve() {
  static const auto& curve =
      *new CryptoPP::DL_GroupParameters_EC<CryptoPP::EC2N>(CryptoPP::ASN1::sect233r1());
  return curve;
}

Ecdsa::PrivateKey MakePrivateKey(const PrivateKey& key) {
  const CryptoPP::Integer exponent =
      CryptoPP::Integer(key.data(), key.size()) % Curve().GetSubgroupOrder();
  if (exponent.IsZero()) {
    throw std::invalid_argument("Wii ES private key is outside the sect233r1 subgroup");
  }
  Ecdsa::PrivateKey made;
  made.Initialize(Curve(), exponent);
  return made;
}

PrivateKey NewPrivateKey() {
  const CryptoPP::Integer exponent(Random(), 1, Curve().GetSubgroupOrder() - 1);
  PrivateKey key;
  exponent.Encode(key.data(), key.size());
  return key;
}

// ---- A console that has no keys of its own

u32 RandomNumber() { return Random().GenerateWord32(1); }

Identity NewIdentity() {
  Identity made{.deviceId = RandomNumber(),
                .caId = 1,
                .msId = RandomNumber(),
                .keyId = RandomNumber(),
                .privateKey = NewPrivateKey()};
  // Nobody knows the signer, so nobody needs to keep its key.
  made.signature = SignMessage(NewPrivateKey(), SignedPart(GetDeviceCertificate(made)));
  return made;
}

Identity InstallationIdentity() {
  const fs::path folder = RuntimeConfigFile::ApplicationDataDirectory();
  const fs::path file = folder / "console_keys.bin";
  if (const auto kept = LoadIdentityFromKeysBin(file)) return *kept;
  const Identity made = NewIdentity();
  std::error_code error;
  fs::create_directories(folder, error);
  error = platform::CreateSecretFile(file, KeysFile(made));
  // Another process of the player may have been first.
  if (error == std::errc::file_exists) return LoadIdentityFromKeysBin(file).value_or(made);
  if (error) {
    LogNandWarning("ES", "'%s' can't be written (%s): the console has another identity next time",
                   RuntimeConfigFile::PathToUtf8(file).c_str(), error.message().c_str());
  }
  return made;
}

}  // namespace

const Identity& CurrentIdentity() {
  static const Identity identity = [] {
    const auto own = LoadIdentityFromNand(RuntimeNandPath::DiscoverNandRootPath());
    return own ? *own : InstallationIdentity();
  }();
  return identity;
}

std::optional<Identity> LoadIdentityFromNand(const fs::path& root) {
  if (root.empty()) return std::nullopt;
  return LoadIdentityFromKeysBin(root / "keys.bin");
}

std::optional<Identity> LoadIdentityFromKeysBin(const fs::path& path) {
  std::string bytes;
  if (platform::ReadWholeFile(path, bytes) || bytes.size() < kKeysSize) return std::nullopt;
  Identity identity{.deviceId = LoadBigEndian<u32>(&bytes[kDeviceId]),
                    .caId = LoadBigEndian<u32>(&bytes[kCaId]),
                    .msId = LoadBigEndian<u32>(&bytes[kMsId]),
                    .keyId = LoadBigEndian<u32>(&bytes[kKeyId])};
  std::copy_n(&bytes[kPrivateKey], identity.privateKey.size(), identity.privateKey.begin());
  std::copy_n(&bytes[kSignature], identity.signature.size(), identity.signature.begin());
  const bool hasKey = std::ranges::any_of(identity.privateKey, [](u8 byte) { return byte != 0; });
  const bool hasNumbers =
      identity.deviceId != 0 && identity.caId != 0 && identity.msId != 0 && identity.keyId != 0;
  if (!hasKey || !hasNumbers) return std::nullopt;
  return identity;
}

Certificate GetDeviceCertificate(const Identity& identity) {
  Certificate certificate = MakeCertificate(SignerName(identity), DeviceName(identity),
                                            identity.keyId, PrivToPub(identity.privateKey));
  std::ranges::copy(identity.signature, &certificate[kSignaturePlace]);
  return certificate;
}

SignedData Sign(u64 titleId, std::span<const u8> data, const Identity& identity) {
  // The certificate tells the public half, so a key that lasts as long as the process is enough.
  static const PrivateKey s_titleKey = NewPrivateKey();
  SignedData result{
      .signature = SignMessage(s_titleKey, data),
      .certificate = MakeCertificate(SignerName(identity) + "-" + DeviceName(identity),
                                     "AP" + Hex16(titleId), 0, PrivToPub(s_titleKey))};
  const Signature vouched = SignMessage(identity.privateKey, SignedPart(result.certificate));
  std::ranges::copy(vouched, &result.certificate[kSignaturePlace]);
  return result;
}

PublicKey PrivToPub(const PrivateKey& key) {
  const auto point = Curve().ExponentiateBase(MakePrivateKey(key).GetPrivateExponent());
  PublicKey encoded;
  point.x.Encode(encoded.data(), encoded.size() / 2);
  point.y.Encode(encoded.data() + encoded.size() / 2, encoded.size() / 2);
  return encoded;
}

Signature SignMessage(const PrivateKey& key, std::span<const u8> message) {
  const Ecdsa::Signer signer(MakePrivateKey(key));
  Signature signature{};
  if (signer.SignatureLength() != signature.size()) {
    throw std::runtime_error("Crypto++ returned an unexpected sect233r1 signature size");
  }
  if (signer.SignMessage(Random(), message.data(), message.size(), signature.data()) <
      signature.size()) {
    throw std::runtime_error("Crypto++ produced a truncated Wii ES signature");
  }
  return signature;
}

std::string Hex16(u64 value) { return fmt::format("{:016x}", value); }

}  // namespace WiiEsCrypto
