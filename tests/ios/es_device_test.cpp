// The console's identity and its signatures, checked with another library than the one that signs.
#include <openssl/core_names.h>
#include <openssl/ecdsa.h>
#include <openssl/evp.h>
#include <openssl/param_build.h>

#include <memory>

#include "ios/console_signature.h"
#include "tests/ios/small_console.h"
#include "tests/support/temporary_folder.h"

namespace {

// Whether the owner of `key` (X and Y) has signed it. The signature is r and s.
bool IsSigned(const std::string& message, const std::string& signature, const std::string& key) {
  // The byte 04 marks a point with both coordinates written out, 30 bytes each for the 233 bits of
  // this curve.
  const std::string point = '\x04' + key;
  OSSL_PARAM parameters[] = {
      OSSL_PARAM_construct_utf8_string(OSSL_PKEY_PARAM_GROUP_NAME, const_cast<char*>("sect233r1"),
                                       0),
      OSSL_PARAM_construct_octet_string(OSSL_PKEY_PARAM_PUB_KEY, const_cast<char*>(point.data()),
                                        point.size()),
      OSSL_PARAM_construct_end()};
  EVP_PKEY* made = nullptr;
  const std::unique_ptr<EVP_PKEY_CTX, void (*)(EVP_PKEY_CTX*)> maker(
      EVP_PKEY_CTX_new_from_name(nullptr, "EC", nullptr), EVP_PKEY_CTX_free);
  EVP_PKEY_fromdata_init(maker.get());
  // A key that is no point on the curve fails here and counts as not signed.
  if (EVP_PKEY_fromdata(maker.get(), &made, EVP_PKEY_PUBLIC_KEY, parameters) != 1) return false;
  const std::unique_ptr<EVP_PKEY, void (*)(EVP_PKEY*)> owner(made, EVP_PKEY_free);

  const auto* const bytes = reinterpret_cast<const unsigned char*>(signature.data());
  const std::unique_ptr<ECDSA_SIG, void (*)(ECDSA_SIG*)> numbers(ECDSA_SIG_new(), ECDSA_SIG_free);
  // The signature object takes over both numbers and frees them with itself.
  ECDSA_SIG_set0(numbers.get(), BN_bin2bn(bytes, 30, nullptr), BN_bin2bn(bytes + 30, 30, nullptr));
  unsigned char* encoded = nullptr;
  // The check wants the two numbers in DER. As encoded is null, i2d_ECDSA_SIG allocates the
  // buffer, which has to be freed by hand below.
  const int size = i2d_ECDSA_SIG(numbers.get(), &encoded);
  const std::unique_ptr<EVP_MD_CTX, void (*)(EVP_MD_CTX*)> check(EVP_MD_CTX_new(), EVP_MD_CTX_free);
  EVP_DigestVerifyInit(check.get(), nullptr, EVP_sha1(), nullptr, made);
  const int result =
      EVP_DigestVerify(check.get(), encoded, static_cast<size_t>(size),
                       reinterpret_cast<const unsigned char*>(message.data()), message.size());
  OPENSSL_free(encoded);
  // 0 means a wrong signature and a negative number an error; neither counts as signed.
  return result == 1;
}

class EsDevice : public SmallConsole {
 protected:
  void SetUp() override {
    SmallConsole::SetUp();
    fd_ = static_cast<u32>(Open("/dev/es"));
  }
  // The inputs come first in buffers, and whatever is left counts as outputs.
  s32 Ask(u32 code, u32 inputs, std::initializer_list<Buffer> buffers) {
    return Request(kIoctlv, fd_,
                   {code, inputs, static_cast<u32>(buffers.size()) - inputs, Vectors(buffers)});
  }
  u32 fd_ = 0;
};

TEST_F(EsDevice, SignsSoThatOthersCanCheckIt) {
  const std::string save = "what the game saved";
  PutText(kInput, save);
  const u32 size = static_cast<u32>(save.size()), certificateAt = kOutput + 0x100;
  ASSERT_EQ(Ask(30, 0, {{kOutput, 384}}), 0);
  // Copied out now, as the next request writes its signature over the same place.
  const std::string device = Text(kOutput, 384);
  ASSERT_EQ(Ask(48, 1, {{kInput, size}, {kOutput, 60}, {certificateAt, 384}}), 0);
  const std::string signature = Text(kOutput, 60), title = Text(certificateAt, 384);
  // A certificate has its issuer's signature at 4, the signed part from 128 on and its owner's key
  // at 264. So the title's key checks the save, and the device's key checks the title's
  // certificate.
  EXPECT_TRUE(IsSigned(save, signature, title.substr(264, 60)));
  // Shows that the check can fail, without which the successes would prove little.
  EXPECT_FALSE(IsSigned(save + "!", signature, title.substr(264, 60)));
  EXPECT_TRUE(IsSigned(title.substr(128), title.substr(4, 60), device.substr(264, 60)));

  ASSERT_EQ(Ask(7, 0, {{kOutput, 4}}), 0);
  char name[12];
  // Two letters, eight digits and the closing zero take 11 of the 12 characters.
  std::snprintf(name, sizeof name, "NG%08x", Memory::Read32(kOutput));
  EXPECT_STREQ(&device[196], name);
  // The title's issuer is the device's issuer, a hyphen and the device's own name, which ties the
  // two certificates together.
  EXPECT_EQ(std::string(&title[128]), std::string(&device[128]) + "-" + name);
  EXPECT_STREQ(&title[196], "AP000100005158374e");
  EXPECT_EQ(title.substr(0, 4), std::string("\0\1\0\2", 4));
}

TEST_F(EsDevice, NamesTheTitle) {
  ASSERT_EQ(Ask(32, 0, {{kOutput, 8}}), 0);
  EXPECT_EQ(Memory::Read64(kOutput), 0x000100005158374Eu);
  Memory::Write64(kInput, 0x0001000041424344);
  ASSERT_EQ(Ask(29, 1, {{kInput, 8}, {kOutput, 30}}), 0);
  // The two halves of the title's number become eight hexadecimal digits each. The path has 29
  // characters, and the closing zero makes 30.
  EXPECT_EQ(Text(kOutput, 30), std::string("/title/00010000/41424344/data\0", 30));
}

TEST_F(EsDevice, RefusesWithoutWritingAnything) {
  constexpr u32 kNowhere = 0x98000000;  // just behind guest memory
  // The sizes miss by one byte, two buffers begin inside memory and end outside, one request has
  // an output too many and one an output too few, and nobody knows code 8.
  const struct {
    u32 code, inputs;
    std::initializer_list<Buffer> buffers;
  } cases[] = {
      {7, 0, {{kOutput, 3}}},
      {7, 0, {{kNowhere - 2, 4}}},
      {7, 0, {{kOutput, 4}, {kOutput, 4}}},
      {29, 1, {{kInput, 8}, {kOutput, 31}}},
      {29, 1, {{kInput, 7}, {kOutput, 30}}},
      {30, 0, {{kOutput, 383}}},
      {48, 1, {{kInput, 8}, {kOutput, 60}}},
      {48, 1, {{kInput, 8}, {kOutput, 60}, {kOutput, 383}}},
      {48, 1, {{kNowhere - 4, 8}, {kOutput, 60}, {kOutput, 384}}},
      {8, 0, {{kOutput, 4}}},
  };
  for (const auto& [code, inputs, buffers] : cases) {
    // Written anew for each case, so that a refusal which has already stored a part of its answer
    // shows.
    Memory::Write32(kOutput, 0x12345678);
    EXPECT_EQ(Ask(code, inputs, buffers), -101) << code;
    EXPECT_EQ(Memory::Read32(kOutput), 0x12345678u) << code;
  }
  // 0xFFFFFFFF inputs and 2 outputs add up to 1 in 32 bits, which is just the number of vectors
  // there are. The wrapped sum must not let the request through.
  EXPECT_EQ(Request(kIoctlv, fd_, {7, 0xFFFFFFFF, 2, Vectors({{kOutput, 4}})}), -101);
}

TEST_F(EsDevice, KeepsItsKeysToItself) {
  ASSERT_EQ(Ask(7, 0, {{kOutput, 4}}), 0);
  const auto file = DataHome() / "console_keys.bin";
  EXPECT_EQ(std::filesystem::status(file).permissions(),
            std::filesystem::perms::owner_read | std::filesystem::perms::owner_write);
  const auto kept = WiiEsCrypto::LoadIdentityFromKeysBin(file);
  ASSERT_TRUE(kept);
  EXPECT_EQ(kept->deviceId, Memory::Read32(kOutput));

  // A dump of the player's console is laid out like this, too.
  const TemporaryFolder folder;
  std::string keys = ReadFile(file);
  const auto loads = [&](const std::string& bytes) {
    WriteFile(folder / "keys.bin", bytes);
    return WiiEsCrypto::LoadIdentityFromNand(folder.Path()).has_value();
  };
  // 1024 bytes are enough and what follows them is ignored, but one byte less is refused.
  EXPECT_TRUE(loads(keys + "more"));
  EXPECT_FALSE(loads(keys.substr(0, 1023)));
  // The device's number is at 0x208 and its key of 30 bytes at 0x128. Zeros in either place mean
  // that there is no identity.
  std::string noNumber = keys, noKey = keys;
  noNumber.replace(0x208, 4, 4, '\0');
  noKey.replace(0x128, 30, 30, '\0');
  EXPECT_FALSE(loads(noNumber));
  EXPECT_FALSE(loads(noKey));
}

}  // namespace
