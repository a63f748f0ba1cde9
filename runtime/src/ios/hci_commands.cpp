#include "ios/hci_commands.h"

#include "ios/nand_log.h"

namespace {

using Parameters = std::span<const u8>;

bool Any(Parameters) { return true; }
template <u8 kHighest>
bool FirstUpTo(Parameters parameters) {
  return parameters[0] <= kHighest;
}
template <u8 kHighest>
bool LastUpTo(Parameters parameters) {
  return parameters.back() <= kHighest;
}
bool IsPageTimeout(Parameters parameters) { return parameters[0] != 0 || parameters[1] != 0; }

bool WriteAdapterRam(Parameters parameters) {
  const u32 address = parameters[0] | parameters[1] << 8 | parameters[2] << 16 |
                      static_cast<u32>(parameters[3]) << 24;
  const u32 count = static_cast<u32>(parameters.size() - 4);
  if (u64{address} + count > 0xFFFFFFFF) return false;
  LogNandWarning("OH1", "adapter RAM write address=%08X bytes=%u", address, count);
  return true;
}

bool PatchFirmware(Parameters parameters) {
  constexpr u32 kRecordSize = 13;
  const u32 records = parameters[0];
  if (records * kRecordSize + 1 != parameters.size()) return false;
  LogNandWarning("OH1", "adapter patch records=%u (virtual HCI; firmware is not executed)",
                 records);
  return true;
}

struct Known {
  u16 opcode;
  u8 parameters;
  bool orMore;
  bool (*accepts)(Parameters);
  std::vector<u8> returned;  // begins with the status
};

const std::vector<Known>& KnownCommands() {
  static const auto& commands = *new std::vector<Known>{
      {HciCommand::kReset, 0, false, Any, {0}},
      // Bluetooth 2.0, a maker's revisions, and what that maker's module can do.
      {0x1001, 0, false, Any, {0, 3, 0xA7, 0x40, 3, 0x0F, 0, 0x0E, 0x43}},
      {0x1003, 0, false, Any, {0, 0xFF, 0xFF, 0x8D, 0xFE, 0x9B, 0xF9, 0, 0x80}},
      // Ten buffers of 339 bytes, none for speech.
      {0x1005, 0, false, Any, {0, 0x53, 1, 0, 0x0A, 0, 0, 0}},
      {0x1009, 0, false, Any, {0, 1, 0, 0, 0, 0, 2}},  // address 02:00:00:00:00:01
      {0x0C24, 3, false, Any, {0}},                    // class of device
      {0x0C13, 248, false, Any, {0}},                  // name
      {0x0C33, 7, false, Any, {0}},                    // the host's buffers
      {0x0C0A, 1, false, FirstUpTo<1>, {0}},           // PIN type
      {0x0C45, 1, false, FirstUpTo<2>, {0}},           // inquiry mode
      {0x0C43, 1, false, FirstUpTo<1>, {0}},           // inquiry scan type
      {0x0C47, 1, false, FirstUpTo<1>, {0}},           // page scan type
      {0x0C18, 2, false, IsPageTimeout, {0}},
      {0x0C1A, 1, false, FirstUpTo<3>, {0}},             // scan enable
      {0x0C0D, 7, false, LastUpTo<1>, {0, 0, 0, 0, 0}},  // stored keys: none
      {0xFC4C, 4, true, WriteAdapterRam, {0}},
      {0xFC4F, 1, true, PatchFirmware, {0}},
  };
  return commands;
}

}  // namespace

std::optional<HciCommand> HciCommand::Read(std::span<const u8> packet) {
  if (packet.size() < kHeaderSize || packet.size() != kHeaderSize + packet[2]) return std::nullopt;
  return HciCommand{static_cast<u16>(packet[0] | packet[1] << 8), packet.subspan(kHeaderSize)};
}

HciAnswer RunHciCommand(const HciCommand& command) {
  const size_t count = command.parameters.size();
  for (const Known& known : KnownCommands()) {
    if (known.opcode != command.opcode) continue;
    if (known.orMore ? count < known.parameters : count != known.parameters) break;
    if (!known.accepts(command.parameters)) return {HciAnswer::Kind::Refused, {}};
    return {HciAnswer::Kind::Done, known.returned};
  }
  return {HciAnswer::Kind::Unknown, {}};
}

std::vector<u8> CommandCompleteEvent(u16 opcode, std::span<const u8> returned) {
  constexpr u8 kCommandComplete = 0x0E;
  constexpr u8 kCommandsAtOnce = 1;
  std::vector<u8> event{kCommandComplete, static_cast<u8>(3 + returned.size()), kCommandsAtOnce,
                        static_cast<u8>(opcode), static_cast<u8>(opcode >> 8)};
  event.insert(event.end(), returned.begin(), returned.end());
  return event;
}
