/*
 * Turns guest state into text for reports, at a time when that state may be broken. Guest memory
 * is read through Peek, which gives nothing instead of failing, so each walk over the stack
 * decides for itself whether to stop or skip there. ValueText joins a number with the nearest
 * function name and the text it points at, for the dumps of references and of the stack. Reports
 * take their registers from ContextToReport, where a copy left by KeepForReport on the same thread
 * comes first. The dump functions for reports catch exceptions, since building strings can run out
 * of memory.
 */
#include "postmortem/guest_state_dump.h"

#include <fmt/format.h>

#include <algorithm>
#include <iostream>
#include <optional>
#include <string>

#include "cpu_context_scope.h"
#include "embedded_image.h"
#include "memory/executable_ranges.h"
#include "memory_inline.h"
#include "translated_function_registry.h"

std::string g_lastEntryLabel;

namespace SystemBridge {
namespace {

// Trivial, so that reports in the process's last moments may still read it.
struct KeptContext {
  bool set;
  CpuContext context;
};
constinit thread_local KeptContext t_kept{};

// Farther than this from a name, an address has nothing to do with it.
constexpr u32 kNamedDistance = 0xFFFF;

// Plain RAM only: no hardware register, no lazily produced range, no exception.
template <typename T>
std::optional<T> Peek(u32 address) {
  if (const u8* host = MemoryInline::ReadableHost(address)) return LoadBigEndian<T>(host);
  const u32 slice = address / MemoryInline::kSliceSize;
  const u32 offset = address % MemoryInline::kSliceSize;
  const MemoryInline::PageTableEntry& entry = MemoryInline::g_pageTable[slice];
  // The last test also refuses a value that crosses the end: with 0x100 valid bytes, a word at
  // offset 0xFE would need 0x102.
  if (!entry.host || MemoryInline::g_deferredReadCoveredPages[slice] != 0 ||
      offset + sizeof(T) > entry.validBytes) {
    return std::nullopt;
  }
  return LoadBigEndian<T>(entry.host + offset);
}

struct NamedPlace {
  std::string_view name;
  u32 start;
};

std::optional<NamedPlace> NearestSymbol(u32 value) {
  const u32* const end = kGuestMapSymbolAddresses + kGuestMapSymbolCount;
  // The addresses must be sorted. The search finds the first one above the value, so its neighbour
  // below is the nearest start: with symbols at 0x80004000 and 0x80004100, 0x80004010 belongs to
  // the first.
  const u32* const after = std::upper_bound(kGuestMapSymbolAddresses, end, value);
  if (after == kGuestMapSymbolAddresses || value - after[-1] > kNamedDistance) return std::nullopt;
  return NamedPlace{kGuestMapSymbolNames[after - 1 - kGuestMapSymbolAddresses], after[-1]};
}

std::optional<NamedPlace> NearestFunction(u32 value) {
  const auto function = FindNearestTranslatedFunction(value);
  if (!function || value - function->guestAddress > kNamedDistance) return std::nullopt;
  return NamedPlace{function->name, function->guestAddress};
}

// Anything up to 0xFFFF past a function's start counts, so a hit is a hint and no proof.
bool PointsIntoCode(u32 value) { return NearestFunction(value).has_value(); }

// "<function+0x10>", or nothing. Symbols are the game's own names, so they win where they are as
// near as the translated function.
std::string PlaceText(u32 value) {
  const auto symbol = NearestSymbol(value);
  const auto function = NearestFunction(value);
  if (!symbol && !function) return {};
  // The nearer start wins: for 0x80004030, a function at 0x80004020 beats a symbol at 0x80004000
  // and gives +0x10. A tie goes to the symbol.
  const bool bySymbol = symbol && (!function || symbol->start >= function->start);
  const NamedPlace& place = bySymbol ? *symbol : *function;
  const u32 offset = value - place.start;
  // An exact hit drops the offset only if a translated function is near; a symbol alone shows
  // +0x0.
  return offset == 0 && function ? fmt::format("<{}>", place.name)
                                 : fmt::format("<{}+0x{:X}>", place.name, offset);
}

bool IsPrintable(u8 character) { return character >= 32 && character <= 126; }

std::string PreviewText(u32 value) {
  constexpr size_t kShortest = 3;
  constexpr size_t kLongest = 48;
  std::string letters;
  // The value itself may be four letters, the highest byte first: 0x41424344 gives ('ABCD'). With
  // one unprintable byte it is taken as an address instead.
  for (int shift = 24; shift >= 0; shift -= 8) {
    const u8 character = static_cast<u8>(value >> shift);
    if (IsPrintable(character)) letters += static_cast<char>(character);
  }
  if (letters.size() == 4) return "('" + letters + "')";

  std::string text;
  for (u32 address = value; text.size() < kLongest; ++address) {
    const auto character = Peek<u8>(address);
    // Text that runs into unreadable memory or an unprintable byte gives no preview at all, not a
    // partial one.
    if (!character) return {};
    if (*character == 0) {
      return text.size() < kShortest ? "" : "(\"" + text + "\")";
    }
    if (!IsPrintable(*character)) return {};
    text += static_cast<char>(*character);
  }
  return "(\"" + text + "...\")";
}

std::string ValueText(std::string_view label, u32 value) {
  return fmt::format(" {}{}0x{:08X}{}{}", label, label.empty() ? "" : "=", value, PlaceText(value),
                     PreviewText(value));
}

void DumpStackWords(std::ostream& out, u32 stack) {
  out << "[runtime] Stack words:";
  for (u32 offset = 0; offset <= 0x3C; offset += 4) {
    const auto word = Peek<u32>(stack + offset);
    // Stops at the first gap, while the search for code references below skips gaps and goes on.
    if (!word) break;
    out << fmt::format(" +{:02X}=0x{:08X}", offset, *word);
  }
  out << std::endl;
}

// Return addresses that the back chain may have lost.
void DumpStackCodeReferences(std::ostream& out, u32 stack) {
  constexpr int kMaxHits = 32;
  int hits = 0;
  for (u32 offset = 0; offset < 0x800 && hits < kMaxHits; offset += 4) {
    const auto word = Peek<u32>(stack + offset);
    if (!word || !PointsIntoCode(*word)) continue;
    if (hits++ == 0) out << "[runtime] Stack code refs:";
    out << fmt::format(" +{:X}:", offset) << ValueText("", *word);
  }
  if (hits != 0) out << std::endl;
}

void DumpBackChain(std::ostream& out, u32 stack) {
  constexpr int kMaxFrames = 12;
  constexpr u32 kLargestFrame = 0x20000;
  out << "[runtime] Stack backchain:" << std::endl;
  for (int i = 0; i < kMaxFrames; ++i) {
    out << fmt::format("[runtime]   #{} sp=0x{:08X} ", i, stack);
    // In the PowerPC calling convention, the word at the stack pointer holds the caller's stack
    // pointer. An unreadable word and a 0 both end the chain.
    const u32 previous = Peek<u32>(stack).value_or(0);
    if (previous == 0) {
      out << "prev=(unmapped)" << std::endl;
      return;
    }
    // A chain that goes down wraps round: from 0x80001000 to 0x80000FF0 the size is 0xFFFFFFF0,
    // which fails the limit below, so nothing is read there.
    const u32 size = previous - stack;
    out << fmt::format("prev=0x{:08X} size=0x{:X}", previous, size);
    if (size <= kLargestFrame) {
      if (const auto savedLr = Peek<u32>(previous + 4)) out << ValueText("savedLR", *savedLr);
      out << " tail:";
      // The 64 bytes under the caller's frame, where saved registers usually lie. Offsets print in
      // hexadecimal, so -64 shows as -40.
      for (s32 offset = -64; offset <= 4; offset += 4) {
        const auto word = Peek<u32>(previous + static_cast<u32>(offset));
        if (!word) continue;
        out << fmt::format(" {}{:02X}=0x{:08X}", offset < 0 ? '-' : '+', std::abs(offset), *word);
      }
    }
    out << std::endl;
    // A frame that points at itself has size 0 and passes the size limit; only the first test
    // keeps it from filling all 12 lines.
    if (previous <= stack || size > kLargestFrame) return;
    stack = previous;
  }
}

void DumpRegisters(std::ostream& out, const CpuContext& cpu) {
  out << fmt::format("[runtime] PC=0x{:08X} LR=0x{:08X} CTR=0x{:08X} CR=0x{:08X} XER=0x{:08X}",
                     cpu.pc, cpu.lr, cpu.ctr, cpu.cr, cpu.xer)
      << std::endl;
  out << fmt::format("[runtime] SRR0=0x{:08X} SRR1=0x{:08X}", cpu.srr0, cpu.srr1) << std::endl;
  out << fmt::format("[runtime] SP(r1)=0x{:08X} R2=0x{:08X} R13=0x{:08X}", cpu.gpr[1], cpu.gpr[2],
                     cpu.gpr[13])
      << std::endl;
  for (int first = 0; first < 32; first += 8) {
    out << fmt::format("[runtime] GPR{:02}-{:02}:", first, first + 7);
    for (int i = first; i < first + 8; ++i) out << fmt::format(" r{:02}=0x{:08X}", i, cpu.gpr[i]);
    out << std::endl;
  }
}

void DumpReferences(std::ostream& out, const CpuContext& cpu) {
  const u32 executing = RecompMod::CurrentTranslatedExecutionAddress();
  if (executing != 0) {
    out << "[runtime] Active translated target:" << ValueText("guest", executing) << std::endl;
  }
  out << "[runtime] Guest refs:" << ValueText("pc", cpu.pc) << ValueText("lr", cpu.lr)
      << ValueText("ctr", cpu.ctr);
  for (const int i : {12, 3, 4, 5, 15, 16, 18, 26, 27}) {
    out << ValueText(fmt::format("r{}", i), cpu.gpr[i]);
  }
  out << std::endl;
  if (executing != 0 && executing != cpu.pc) {
    out << "[runtime] Note: active translated target differs from ctx->pc; ctx->pc may be stale "
           "without PC tracing."
        << std::endl;
  }
}

}  // namespace

const CpuContext* ContextToReport() noexcept {
  return t_kept.set ? &t_kept.context : g_currentCpuContext;
}

// Nothing clears the copy: once kept, it hides the current context in later reports on this
// thread, until another copy replaces it.
void KeepForReport(const CpuContext& failed) noexcept { t_kept = {true, failed}; }

std::optional<u32> PeekGuestWord(u32 address) noexcept { return Peek<u32>(address); }

void PrintGuestValue(std::ostream& out, std::string_view label, u32 value) {
  out << ValueText(label, value);
}

void DumpCpuState(std::ostream& out, const CpuContext* context) noexcept try {
  if (!context) {
    out << "[runtime] CPU context unavailable; registers could not be dumped." << std::endl;
    return;
  }
  DumpReferences(out, *context);
  // A stack pointer of 0 skips the three stack dumps, but the registers still come.
  if (const u32 stack = context->gpr[1]; stack != 0) {
    DumpStackWords(out, stack);
    DumpStackCodeReferences(out, stack);
    DumpBackChain(out, stack);
  }
  DumpRegisters(out, *context);
} catch (...) {
  // Out of memory, say: the report goes on without the rest.
}

void DumpCpuState(const CpuContext* context) noexcept { DumpCpuState(std::cerr, context); }

void DumpCrashHeuristics(std::ostream& out, const CpuContext* context,
                         const u32* jumpTarget) noexcept try {
  if (!context || !jumpTarget) return;
  if (*jumpTarget != 0) {
    out << fmt::format(
               "[runtime] The guest jumped to 0x{:X}, which is not a translated function entry. If "
               "the value looks like readable text or a data pointer, a function pointer or vtable "
               "was overwritten (guest memory stomp).",
               *jumpTarget)
        << std::endl;
    return;
  }
  out << "[runtime] The guest jumped to address 0 - almost always a virtual call through a bad "
         "object, or a callback pointer that was never set."
      << std::endl;
  // r3 carries the first argument, which is the object in a C++ method call, so only a 0 there
  // supports the advice below.
  if (context->gpr[3] != 0) return;
  out << "[runtime] r3 (the C++ 'this' pointer) is NULL at the call. A very common cause is an "
         "unchecked guest heap allocation failure: every \"heap (...)->alloc(size(...))\" OSReport "
         "line above is a FAILED allocation (the number after 'free' is the bytes actually left in "
         "that heap). If those lines are present, the heap was exhausted before this crash."
      << std::endl;
} catch (...) {
}

}  // namespace SystemBridge
