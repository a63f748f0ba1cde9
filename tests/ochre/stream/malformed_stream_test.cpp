// Malformed commands end in a documented error.
#include <random>

#include "ochre/stream/command_format.h"
#include "tests/ochre/stream/decoder_fuzz.h"
#include "tests/ochre/stream/fake_renderer.h"

namespace test {
namespace {

using namespace ochre::gx::fifo;

// Commands with random fields: wholly random bytes would hardly get beyond the first.
std::vector<u8> RandomCommands(std::mt19937& random) {
  // Listing an opcode twice doubles its share.
  constexpr u8 kOpcodes[] = {kOpLoadCp,
                             kOpLoadCp,
                             kOpLoadXf,
                             kOpLoadIndexedXfA,
                             kOpLoadIndexedXfD,
                             kOpLoadBp,
                             kOpLoadBp,
                             kOpOchre,
                             kOpDrawFirst,
                             0x98,
                             0xA8,
                             0xB8,
                             kOpInvalidateVertexCache};
  const auto pick = [&](u32 limit) { return u8(random() % limit); };
  // FuzzDecoder takes the first byte as a switch and not as a command; an even value means
  // big-endian.
  std::vector<u8> bytes{0};
  for (u32 i = 0; i < 200; ++i) {
    const u8 opcode = kOpcodes[random() % std::size(kOpcodes)];
    bytes.push_back(opcode);
    if (opcode == kOpLoadCp) bytes.push_back(u8(0x30 + pick(0x90)));
    // A word count less one, up to 16 words, and an address in 0x0000 to 0x005F or 0x1000 to
    // 0x105F.
    if (opcode == kOpLoadXf)
      bytes.insert(bytes.end(), {0, pick(16), u8(pick(2) * 0x10), pick(0x60)});
    if (opcode == kOpOchre) bytes.insert(bytes.end(), {0, u8(pick(5) * 0x10 + pick(3))});
    if (opcode >= kOpDrawFirst) bytes.insert(bytes.end(), {0, pick(20)});
    // The number of operand bytes is not matched to the command, so commands may be cut short or
    // swallow the next opcode.
    for (u32 count = pick(opcode == kOpLoadXf ? 64 : 8); count > 0; --count)
      bytes.push_back(pick(256));
  }
  return bytes;
}

TEST(MalformedStreamTest, SurvivesRandomCommands) {
  // The fixed seed gives the same commands on every run, so a failure can be repeated. Nothing is
  // expected of the result: the test fails through a crash, a sanitizer or an exception that
  // FuzzDecoder does not catch.
  std::mt19937 random(1);
  for (u32 run = 0; run < 3000; ++run) FuzzDecoder(RandomCommands(random));
}

}  // namespace
}  // namespace test
