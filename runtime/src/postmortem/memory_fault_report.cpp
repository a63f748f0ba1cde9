/*
 * Writes the report of a bad guest access to standard error in three steps: the fault and its
 * context, the CPU state, then the mapped regions with the nearest one. The first step is flushed
 * before the CPU state is dumped, so it is already out if a later step fails. DistanceTo supplies
 * the measure for both the landing mark and the choice of the nearest region.
 */
#include "postmortem/memory_fault_report.h"

#include <fmt/format.h>

#include <iostream>
#include <string>

#include "cpu_context_scope.h"
#include "postmortem/guest_state_dump.h"

namespace {

// Gives 0 inside the region, otherwise the number of bytes to its closest byte. For base 0x1000
// and size 0x100, address 0x10FF gives 0, while 0x1100 and 0xFFF both give 1.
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
    // The strict comparison keeps the earlier region on a tie.
    if (!nearest || distance < DistanceTo(*nearest, address)) nearest = &region;
  }
  // The list isn't empty here, so nearest is set. A distance of 0 needs no further line, since
  // that region is already marked.
  if (const u64 distance = DistanceTo(*nearest, address)) {
    text += fmt::format("[runtime] Nearest region: {} ({} bytes away)\n", nearest->name, distance);
  }
  return text + "[runtime] Verify that the installed game data and runtime build match.\n";
}

}  // namespace

void DumpAccessViolationReport(const Memory::AccessViolation& violation,
                               std::string_view entryLabel) {
  const CpuContext* context = SystemBridge::ContextToReport();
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
  std::cerr << text << std::flush;
  SystemBridge::DumpCpuState(context);
  std::cerr << DescribeMappedRegions(violation.address) << std::flush;
}
