#include "tests/ochre/stream/decoder_fuzz.h"

#include <vector>

#include "ochre/state/gx_state.h"
#include "ochre/stream/command_format.h"
#include "ochre/stream/stream_control.h"
#include "tests/ochre/stream/fake_renderer.h"

namespace test {
namespace {

using namespace ochre::gx;
using namespace ochre::gx::fifo;

// Host pointers are the only bytes that the decoder has to trust: the game cannot write that
// command.
void RemoveHostPointers(std::vector<u8>& bytes) {
  const auto isArrayBase = [](u8 high, u8 low) {
    return high == 0 && (low & 0xF0) == kSubArrayBase;
  };
  for (size_t i = 0; i + 2 < bytes.size(); ++i) {
    const bool found =
        isArrayBase(bytes[i + 1], bytes[i + 2]) || isArrayBase(bytes[i + 2], bytes[i + 1]);
    if ((bytes[i] & kOpcodeMask) == kOpOchre && found) bytes[i] = kOpNop;
  }
}

}  // namespace

void FuzzDecoder(std::span<const u8> input) {
  if (input.empty()) return;
  // An exact copy, so that reading one byte too many is an error.
  std::vector<u8> bytes(input.begin() + 1, input.end());
  RemoveHostPointers(bytes);
  const std::vector<u8> array(1000);

  ResetRenderer();
  g_renderer.vertexCapacity = 1 << 20;
  for (u32 attr = GX_VA_POS; attr <= GX_LIGHT_ARRAY; ++attr) {
    g_gxState.arrays[attr].data = array.data();
    g_gxState.arrays[attr].size = u32(array.size());
  }
  try {
    process_all(bytes.data(), u32(bytes.size()), input[0] % 2 == 0);
  } catch (const FatalError&) {
  } catch (const ochre::gfx::StagingCapacityError&) {
  }
}

}  // namespace test

extern "C" int LLVMFuzzerTestOneInput(const u8* data, size_t size) {
  test::FuzzDecoder({data, size});
  return 0;
}
