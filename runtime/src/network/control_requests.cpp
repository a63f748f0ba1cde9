/*
 * Answers requests to the connection manager, the network clock and the network configuration.
 * Each handler picks its answer by the request code and writes it through helpers that skip a word
 * the buffer has no room for. The clock's requests share two static values: some set them, others
 * compute the time from them and the host's clock.
 */
#include "network/control_requests.h"

#include <chrono>
#include <cstring>

#include "ios/console_settings.h"
#include "network/socket_table.h"

namespace NetworkHle {
namespace {

using RuntimeHle::IoVector;

constexpr u64 kUserId = 0x0000000156524B52;

// The game's clock: the host's, moved by what the game has set. Wraps like the console's.
constinit u64 g_kdTimeUtcDiff = 0;
// Set by code 23 from a single word and subtracted from the game's time by code 24.
constinit u64 g_kdTimeRtc = 0;

u64 UnixSeconds() {
  const auto now = std::chrono::system_clock::now().time_since_epoch();
  return static_cast<u64>(std::chrono::duration_cast<std::chrono::seconds>(now).count());
}

// One wired connection that is up, and the name of the host.
void WriteNcdConfig(const IoVector& output) {
  constexpr u8 kConnection[] = {2, 30, 7, 0};
  constexpr char kName[] = "\xA7\x03VRK Recompiled";
  // Comes first, so that fields left out of a short buffer, and the gaps between them, read as
  // zero.
  Clear(output);
  WriteWord(output, 0, 1);
  if (output.length >= 8) {
    WriteGuestBytes(output.address + 4, output.length - 4, kConnection, sizeof kConnection);
  }
  // The name takes 16 bytes without its ending null and starts at 8, hence 24. The test also keeps
  // the subtraction below from wrapping.
  if (output.length >= 24) {
    WriteGuestBytes(output.address + 8, output.length - 8, kName, sizeof kName - 1);
  }
}

}  // namespace

void HandleKdIoctl(u32 code, const IoVector& output) {
  switch (code) {
    case 4:
      WriteWord(output, 0, 0);
      if (output.length >= 12) {
        WriteWord(output, 4, 1);
        WriteWord(output, 8, 2);
      }
      return;
    case 6: Clear(output); return;
    case 7: CleanupAllWiiSockets(); break;
    case 15:
      // A buffer too short for the whole answer gets just the zero word at the end.
      if (output.length < 16) break;
      Clear(output);
      WriteLong(output, 4, kUserId);
      WriteWord(output, 12, 1);
      return;
  }
  WriteWord(output, 0, 0);
}

s32 HandleKdTimeIoctl(u32 code, const IoVector& input, const IoVector& output) {
  constexpr s32 kNoAnswer = -9;
  const u64 now = UnixSeconds();
  s32 result = 0;
  switch (code) {
    case 20: WriteLong(output, 4, now + g_kdTimeUtcDiff); break;
    case 21:
      if (Accepts(input, 8)) {
        // Kept as a difference so that the clock runs on. If the host says 1000 and the game sets
        // 400, the difference wraps, and at 1010 the sum wraps back to 410.
        g_kdTimeUtcDiff = (u64{WordAt(input, 0)} << 32 | WordAt(input, 4)) - now;
      }
      break;
    case 22: result = kNoAnswer; break;
    case 23:
      if (Accepts(input, 4)) g_kdTimeRtc = WordAt(input, 0);
      break;
    case 24: WriteLong(output, 4, now + g_kdTimeUtcDiff - g_kdTimeRtc); break;
  }
  WriteWord(output, 0, 0);
  return result;
}

void HandleNcdIoctlv(u32 code, const std::vector<IoVector>& io) {
  const IoVector first = VectorAt(io, 0), second = VectorAt(io, 1);
  // The status goes into the second buffer, or into the first if it is the only one. `second` then
  // has no room, and writes to it do nothing.
  const IoVector& last = io.size() == 1 ? first : second;
  switch (code) {
    case 1:
      WriteWord(first, 0, 0);
      WriteWord(first, 4, 1);
      return;
    case 2: WriteWord(first, 0, 0); return;
    case 3:
    case 5:
      WriteNcdConfig(first);
      WriteWord(last, 0, 0);
      WriteWord(second, 4, 0);
      return;
    case 7:
      if (first.length < 8) return;
      WriteWord(first, 0, 0);
      WriteWord(first, 4, 3);
      return;
    case 8: {
      const auto& address = RuntimeConsoleIdentity::Current().macAddress;
      WriteGuestBytes(second.address, second.length, address.data(), address.size());
      WriteWord(first, 0, 0);
      return;
    }
    default: WriteWord(last, 0, 0);
  }
}

}  // namespace NetworkHle
