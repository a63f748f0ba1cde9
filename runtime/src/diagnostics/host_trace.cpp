/*
 * Builds the text of crash and fault reports: the native stack with guest functions marked in it,
 * and an account of a bad guest memory access. The stack text is put together in full before it is
 * printed in one write. The access report goes out in three steps, the fault, the guest's
 * registers and the mapped regions, so the early parts do not depend on the later ones.
 */
#include "diagnostics/host_trace.h"

#include <fmt/format.h>

#include <atomic>
#include <cstdio>
#include <iostream>

#include "cpu_context_scope.h"
#include "diagnostics/guest_state_dump.h"
#include "platform/host_stack.h"
#include "translated_function_registry.h"

namespace {

constexpr int kMaxFrames = 64;

std::string FrameLine(int index, const platform::HostFrame& frame) {
  std::string symbol = frame.symbol;
  u64 offset = frame.symbolOffset;
  u32 guestAddress = 0;
  // The guest address is shown when the translated function starts at or after the symbol. With
  // the address 0x50 past its symbol, a function starting at the same place matches (0x50 <=
  // 0x50); one starting 0x1000 earlier does not (0x1050 > 0x50), since the symbol is then the
  // nearer name.
  if (const auto function = FindTranslatedFunctionByHostAddress(frame.address)) {
    // Offsets count from the function's own start, which may be nearer than the symbol.
    const u64 start = reinterpret_cast<u64>(function->hostEntry);
    if (symbol.empty() || frame.address - start <= offset) {
      guestAddress = function->guestAddress;
      if (symbol.empty()) {
        symbol = function->name;
        offset = frame.address - start;
      }
    }
  }
  std::string line = fmt::format("  [{:02}] {}!{} + 0x{:X} (0x{:X}", index,
                                 frame.module.empty() ? "?" : frame.module,
                                 symbol.empty() ? "?" : symbol, offset, frame.address);
  if (!frame.module.empty()) line += fmt::format(", module+0x{:X}", frame.moduleOffset);
  if (guestAddress != 0) line += fmt::format(", PPC:0x{:08X}", guestAddress);
  if (!frame.file.empty()) line += fmt::format(", {}:{}", frame.file, frame.line);
  return line + ")\n";
}

// Bytes from the address to the region, 0 when it lies inside. For base 0x1000 and size 0x100,
// 0x10FF gives 0, 0x1100 gives 1 and 0xFFE gives 2. The added 1 keeps the first byte past the end
// from counting as inside.
u64 DistanceTo(const Memory::RegionConfig& region, u64 address) {
  if (address < region.base) return region.base - address;
  const u64 end = region.base + region.size;
  return address < end ? 0 : address + 1 - end;
}

std::string DescribeMappedRegions(u32 address) {
  const std::vector<Memory::RegionConfig> regions = Memory::DescribeRegions();
  if (regions.empty()) return "[runtime] Memory not initialized; no regions mapped.\n";

  std::string text = "[runtime] Mapped regions:\n";
  const Memory::RegionConfig* nearest = nullptr;
  for (const Memory::RegionConfig& region : regions) {
    const u64 distance = DistanceTo(region, address);
    text += fmt::format("  - {} 0x{:08x} .. 0x{:08x} ({} KiB{})\n", region.name, region.base,
                        region.base + region.size - 1, region.size / 1024,
                        distance == 0 ? ", <-- access landed here" : "");
    if (!nearest || distance < DistanceTo(*nearest, address)) nearest = &region;
  }
  // `nearest` is set, because an empty list has returned above. Distance 0 means that the access
  // landed in a region already marked in the list, so the line is left out.
  if (const u64 distance = DistanceTo(*nearest, address)) {
    text += fmt::format("[runtime] Nearest region: {} ({} bytes away)\n", nearest->name, distance);
  }
  return text + "[runtime] Verify that the installed game data and runtime build match.\n";
}

}  // namespace

std::string FormatHostStackTrace() {
  // Comes out empty when there is no exception with a stack to show; then the stack of this call
  // is captured instead.
  std::vector<platform::HostFrame> frames = platform::StackOfCurrentException();
  if (frames.empty()) frames = platform::CaptureHostStack(kMaxFrames, 1);
  if (frames.empty()) return "[runtime] host stack trace unavailable (no frames captured)\n";
  std::string text = "[runtime] host stack trace (most recent call first):\n";
  int index = 0;
  for (const platform::HostFrame& frame : frames) text += FrameLine(index++, frame);
  return text;
}

void DumpHostStackTrace() {
  static std::atomic<bool> s_inProgress{false};
  // A flag and not a lock: a second call returns at once, also one that comes from this same
  // thread while it formats the trace, where waiting would never end.
  if (s_inProgress.exchange(true)) return;
  const std::string text = FormatHostStackTrace();
  std::fwrite(text.data(), 1, text.size(), stderr);
  std::fflush(stderr);
  s_inProgress = false;
}

void DumpAccessViolationReport(const Memory::AccessViolation& violation,
                               std::string_view entryLabel) {
  const CpuContext* context = g_currentCpuContext;
  std::string text = fmt::format(
      "[runtime] ===== Memory Access Violation =====\n"
      "[runtime] Reason : {}\n"
      "[runtime] Address: 0x{:08X} (+0x{:X})\n"
      "[runtime] Entry  : {}\n"
      "[runtime] Mode   : strict (trap on unmapped)\n"
      "[runtime] r1 seed: 0x81700000\n",
      violation.reason, violation.address, violation.length,
      entryLabel.empty() ? "(unknown)" : entryLabel);
  if (context) {
    text += fmt::format("[runtime] CurrentCpuContext: {}  r1=0x{:X}\n",
                        static_cast<const void*>(context), context->gpr[1]);
    text += fmt::format("[runtime] Last recorded PC : 0x{:X}\n", context->pc);
  } else {
    text += "[runtime] CurrentCpuContext: (null)\n";
  }
  // Flushed before the registers are dumped, so that reason and address are out even if a later
  // step fails.
  std::cerr << text << std::flush;
  SystemBridge::DumpCpuState(context);
  std::cerr << DescribeMappedRegions(violation.address) << std::flush;
}
