// Pointers into guest memory, and the report when there is none.
#include "memory/guest_pointer.h"

#include <cstdio>
#include <string>

#include "cpu_context_scope.h"
#include "diagnostics/fatal_report.h"
#include "diagnostics/memory_error_log.h"
#include "guest_memory.h"
#include "memory/executable_ranges.h"
#include "memory/regions.h"
#include "platform/host_stack.h"

namespace Memory {
namespace {

constexpr const char* kNoRegion = "no mapped region";

// Builds what() of the exception: four bytes at 0x98000000 give "Memory access violation at
// 0x98000000 (+0x4) :: no mapped region".
std::string ViolationText(u32 address, u64 length, const std::string& reason) {
  char numbers[80];
  std::snprintf(numbers, sizeof numbers, "0x%X (+0x%llX)", address,
                static_cast<unsigned long long>(length));
  return "Memory access violation at " + std::string(numbers) + " :: " + reason;
}

// One line with the registers, or with the bad range alone when no guest context is current.
void PrintRegisters(u32 address, u64 length) {
  const auto wideLength = static_cast<unsigned long long>(length);
  const CpuContext* context = g_currentCpuContext;
  if (context == nullptr) {
    std::fprintf(stderr, "[memory] AccessViolation ctx=(null) addr=0x%x len=%llx reason=%s\n",
                 address, wideLength, kNoRegion);
    return;
  }
  const u32* gpr = context->gpr;
  std::fprintf(stderr,
               "[memory] AccessViolation ctx=%p pc=0x%x active=0x%x lr=0x%x r1=0x%x r8=0x%x "
               "r9=0x%x r12=0x%x r30=0x%x r31=0x%x addr=0x%x len=%llx reason=%s\n",
               static_cast<const void*>(context), context->pc,
               RecompMod::CurrentTranslatedExecutionAddress(), context->lr, gpr[1], gpr[8], gpr[9],
               gpr[12], gpr[30], gpr[31], address, wideLength, kNoRegion);
}

// Prints 16 bytes as hex and as text. The host address is looked up once, for the first byte, so
// the caller passes a multiple of 16 to keep the line within one block of memory. Without a host
// address the line shows question marks instead of failing: this runs inside an error report and
// must not raise a second error.
void PrintMemoryLine(u32 address) {
  constexpr u32 kBytes = 16;
  const u8* host = MemoryInline::ReadableHost(address);
  std::string bytes;
  std::string text;
  for (u32 i = 0; i < kBytes; ++i) {
    // Four characters hold a space, two digits and the terminator, for the placeholder as for a
    // real byte.
    char byte[4] = " ??";
    if (host != nullptr) std::snprintf(byte, sizeof byte, " %02x", host[i]);
    bytes += byte;
    if (host == nullptr) {
      text += '?';
    } else {
      text += host[i] >= 32 && host[i] <= 126 ? static_cast<char>(host[i]) : '.';
    }
  }
  std::fprintf(stderr, "[memory]   0x%x:%s  |%s|\n", address, bytes.c_str(), text.c_str());
}

// The bad address usually came out of a record that one of these registers points to.
void PrintMemoryAroundRegisters(const CpuContext& context) {
  for (const u32 index : {4, 5, 6, 7, 8, 26, 27, 28, 29, 30, 31}) {
    const u32 value = context.gpr[index];
    // Values outside this range, such as 0, small counts or uncached addresses from 0xC0000000 on,
    // aren't followed.
    if (value < 0x80000000 || value > 0x93FFFFFF) continue;
    std::fprintf(stderr, "[memory] hexdump around r%u=0x%x:\n", index, value);
    // The dump covers 256 bytes, 64 of them before the register's own line. For 0x80001234 it
    // starts at 0x800011F0 and ends before 0x800012F0.
    const u32 start = (value & ~15u) - 64;
    for (u32 line = 0; line < 16; ++line) PrintMemoryLine(start + line * 16);
  }
}

// The offset into the image is printed beside the absolute address because it stays the same when
// the image is loaded elsewhere. Module and symbol are left out where the capture has none.
void PrintHostStack() {
  std::fprintf(stderr, "[memory] host stack at first invalid guest access:\n");
  int index = 0;
  for (const platform::HostFrame& frame : platform::CaptureHostStack(32)) {
    std::fprintf(stderr, "[memory]   #%d absolute=0x%llx", index++,
                 static_cast<unsigned long long>(frame.address));
    if (!frame.module.empty()) {
      std::fprintf(stderr, " image+0x%llx", static_cast<unsigned long long>(frame.moduleOffset));
    }
    if (!frame.symbol.empty()) {
      std::fprintf(stderr, " %s+0x%llx", frame.symbol.c_str(),
                   static_cast<unsigned long long>(frame.symbolOffset));
    }
    std::fputc('\n', stderr);
  }
}

// Prints all it can before it throws, since unwinding would take away the host stack that it
// shows. Kept out of line and cold, so that GetPointer stays a lookup and one test.
[[noreturn, gnu::noinline, gnu::cold]] void ReportMissingRegion(u32 address, u64 length) {
  PrintRegisters(address, length);
  std::fprintf(stderr, "[memory] ===== DUMPING CPU STATE =====\n");
  DumpGuestState(g_currentCpuContext);
  if (g_currentCpuContext != nullptr) PrintMemoryAroundRegisters(*g_currentCpuContext);
  PrintHostStack();
  std::fflush(stderr);
  throw AccessViolation(address, length, kNoRegion);
}

}  // namespace

// The base class is built before the members, so the text still reads the whole reason before the
// last initialiser moves it away.
AccessViolation::AccessViolation(u32 address, u64 length, std::string reason)
    : std::runtime_error(ViolationText(address, length, reason)),
      address(address),
      length(length),
      reason(std::move(reason)) {}

// Asks without consequences: unlike GetPointer it neither prints nor throws.
bool Contains(u32 address, u64 length) { return FindHost(address, length) != nullptr; }

u8* GetPointer(u32 address, u64 length) {
  u8* host = FindHost(address, length);
  if (host == nullptr) [[unlikely]]
    ReportMissingRegion(address, length);
  return host;
}

// Checks a single byte. A caller that goes on to touch more must pass the length to the other
// overload.
u8* GetPointer(u32 address) { return GetPointer(address, 1); }

}  // namespace Memory

u8* GuestToHostPtr(u32 guestAddress, u64 bytes) {
  // Tested first because physical memory starts at address 0 in the default layout: the lookup
  // would find a region there and return a real pointer.
  if (guestAddress == 0) return nullptr;
  try {
    return Memory::GetPointer(guestAddress, bytes);
  } catch (const Memory::AccessViolation& violation) {
    // GetPointer has printed its full report by now; this adds the log line and lets the caller go
    // on with null. Other exceptions pass through.
    LogMemoryError("gx", "GX guest pointer", violation);
    return nullptr;
  }
}
