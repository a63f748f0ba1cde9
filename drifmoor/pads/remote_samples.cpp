// What a remote's buttons, sticks and sensors say, in the two forms that the game reads.
#include <algorithm>
#include <cstring>

#include "bridge/vi_state.h"
#include "drifmoor/pads/functions.h"
#include "guest_memory.h"
#include "input/input_blocked.h"
#include "input/intro_skip.h"
#include "input/kpad_status.h"
#include "input/wii_remote_input.h"
#include "input/wpad_packet.h"

namespace {

using WiiRemoteInput::KpadSample;

// The lock is held just for the copy, as the count is shared state.
u32 RetraceCount() {
  const std::lock_guard lock(g_viMutex);
  return g_vi.retraceCount;
}

// While the player uses the overlay, nothing is pressed; gravity and pointer go on.
void Release(KpadSample& sample) {
  // Cleared as a whole and then filled from the copy, so a field added to the sample counts as
  // released unless it is restored here.
  const KpadSample all = sample;
  sample = {};
  std::copy_n(all.acc, 3, sample.acc);
  sample.nunchukPresent = all.nunchukPresent;
  std::copy_n(all.nunchukAcc, 3, sample.nunchukAcc);
  sample.classicPresent = all.classicPresent;
  sample.pointerValid = all.pointerValid;
  std::copy_n(all.irDots, 4, sample.irDots);
}

// False: no remote.
bool Read(u32 channel, KpadSample& sample) {
  if (!WiiRemoteInput::ReadKpadSample(channel, sample)) return false;
  if (InputBindings::InputBlocked()) Release(sample);
  // Added after the release, so that these buttons get through even while input is blocked.
  sample.hold |= SkipIntroButtons(RetraceCount());
  return true;
}

}  // namespace

u32 KPAD__Read_HLE(u32 channel, u32 records, u32 count) {
  if (channel >= kPadPorts || records == 0 || count == 0) return 0;
  KpadSample sample{};
  // Without a remote, WriteStatus gets a null sample and decides what the guest sees.
  return WriteStatus(channel, records, Read(channel, sample) ? &sample : nullptr);
}

u32 KPAD__GetUnifiedWpadStatus_HLE(u32 channel, u32 entries, u32 count) {
  constexpr u32 kMostEntries = 16;
  if (channel >= kPadPorts || entries == 0 || count == 0) return 0;
  KpadSample sample{};
  const bool there = Read(channel, sample);
  // Encoded once, from an empty sample pointer if there is no remote, and copied to each entry:
  // the guest gets the same state up to 16 times, with no older ones.
  const auto packet = KelvaneWpadPacket::Encode(there ? &sample : nullptr);
  count = std::min(count, kMostEntries);
  // Asks for the whole range at once, after the count is capped.
  u8* entry = Memory::GetPointer(entries, count * packet.size());
  for (u32 i = 0; i < count; ++i, entry += packet.size()) {
    std::memcpy(entry, packet.data(), packet.size());
  }
  return there;
}
