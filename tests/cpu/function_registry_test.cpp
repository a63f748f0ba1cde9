// The registry can't be emptied, so every case runs in a process of its own and reports on its
// standard error.
#include "translated_function_registry.h"

#include <gtest/gtest.h>

#include <cstdio>
#include <cstdlib>
#include <exception>
#include <vector>

namespace {

// The bodies differ, so the two functions can't be merged into one address; the checks for a stale
// winner compare these pointers.
void FunctionA(CpuContext* context) { context->gpr[3] = 0xA; }
void FunctionB(CpuContext* context) { context->gpr[3] = 0xB; }

constexpr u32 kFloats = 0xC0000000;

// A record for the base program. The byte behind the kind is 1 exactly when no floating-point
// register is named.
BulkTranslatedFunctionRecord Base(u32 address, TranslatedFunction function, u32 mask = 0) {
  return {address, "func", function, kBaseTranslated, static_cast<u8>(mask == 0), mask, 0, 0, 0};
}

// A dispatch table over pages 4 and up of segment 0x80, as a generator builds it.
struct Table {
  std::vector<RawDispatchRecord> entries;
  std::vector<StaticIndirectDispatchPage> pages;
  StaticIndirectDispatchSegment segments[256]{};
  // Points into this same object and, later, into its vectors. A copied Table would still refer to
  // the original, so tables are built where they are used.
  StaticIndirectDispatchTable table{"base", segments, nullptr, 0};

  // Takes the records in the order given and checks nothing, so a faulty table reaches the
  // registry intact. The page index assumes that the records of one page are neighbours.
  explicit Table(std::vector<RawDispatchRecord> records) : entries(std::move(records)) {
    constexpr u16 kFirstPage = 4, kPageCount = 4;
    pages.resize(kPageCount);
    for (u32 i = 0; i < entries.size(); ++i) {
      // For 0x80005010 this is 5 - 4 = 1, the second page.
      const u32 page = ((entries[i].guestAddress >> 12) & 0xFFF) - kFirstPage;
      // page is unsigned, so an address below the first page wraps round to a large number and is
      // skipped too. A skipped record, such as 0x80009000, remains in entries but belongs to no
      // page.
      if (page >= kPageCount) continue;
      if (pages[page].entryCount++ == 0) pages[page].firstEntry = i;
    }
    segments[0x80] = {pages.data(), kFirstPage, kPageCount};
    table.entries = entries.data();
    table.entryCount = entries.size();
  }
};

[[noreturn]] void FinishAndExit() {
  try {
    TranslatedFunctionRegistry::Finalize();
    TranslatedFunctionRegistry::Finalize();  // a second call does nothing
    std::fprintf(stderr, "finalized\n");
  } catch (const std::exception& error) {
    // published tells whether the lookup table was already in use when Finalize failed; a refused
    // table must leave it at 0.
    std::fprintf(stderr, "%s published=%d\n", error.what(),
                 TranslatedFunctionRegistry::LookupPublished());
  }
  // The code is 0 after a failure as well, so the cases differ by their text alone. _Exit also
  // runs no destructors.
  std::_Exit(0);
}

// Registers two claims on one address and prints which one holds it.
[[noreturn]] void PrintWinner(TranslatedFunctionInfo first, TranslatedFunctionInfo second) {
  // Address, function and name are set here, so a case gives only the fields that decide the
  // ranking.
  first.guestAddress = second.guestAddress = 0x80004000;
  first.invoke = FunctionA;
  second.invoke = FunctionB;
  first.name = "first";
  second.name = "second";
  TranslatedFunctionRegistry::Register(first);
  TranslatedFunctionRegistry::Register(second);
  // Looked up before the freeze too, because the two states must agree on the winner.
  const char* open = TranslatedFunctionRegistry::FindByAddressPtrSlow(0x80004000)->name;
  TranslatedFunctionRegistry::Finalize();
  std::fprintf(stderr, "winner=%s,%s", open,
               TranslatedFunctionRegistry::FindByAddressPtrSlow(0x80004000)->name);
  std::_Exit(0);
}

// The text is a regular expression searched for in the standard error. With a leading ^ it also
// demands that nothing was printed before it.
#define EXPECT_REPORT(statement, text) EXPECT_EXIT(statement, ::testing::ExitedWithCode(0), text)

TEST(FunctionRegistryDeathTest, ChoosesTheWinner) {
  using Info = TranslatedFunctionInfo;
  struct Case {
    Info first, second;
    const char* report;
  };
  // A higher priority decides first: 100 beats 50 even against a mod. At equal priority the mod
  // wins over the base, as a native function does in either order, and then the higher tieKey. If
  // all are equal the first stays, with a message. A later claim that loses by rank is silent,
  // hence the ^ in those rows.
  const Case cases[] = {
      {Info{.kind = kBaseTranslated}, Info{.kind = kNative},
       "1 registration\\(s\\) took over an address by priority\nwinner=second,second"},
      {Info{.kind = kNative}, Info{.kind = kBaseTranslated}, "^winner=first,first"},
      {Info{.tieKey = 5}, Info{.tieKey = 7}, "winner=second,second"},
      {Info{.tieKey = 7}, Info{.tieKey = 5}, "^winner=first,first"},
      {Info{.priority = 100}, Info{.priority = 50, .kind = kModTranslated}, "winner=first,first"},
      {Info{.priority = 50}, Info{.priority = 50, .kind = kModTranslated}, "winner=second,second"},
      {Info{}, Info{},
       "Duplicate base translated registration for second \\(0x80004000\\) ignored\nwinner=first"},
  };
  for (const Case& c : cases) EXPECT_REPORT(PrintWinner(c.first, c.second), c.report);
}

TEST(FunctionRegistryDeathTest, ChecksTheDispatchTable) {
  // The second mask has bit 0 set, yet the first row below matches it with kFloats alone: volatile
  // registers don't count in the comparison.
  const BulkTranslatedFunctionRecord functions[] = {Base(0x80004000, FunctionA),
                                                    Base(0x80005010, FunctionB, kFloats | 1)};
  const RawDispatchRecord a{0x80004000, FunctionA, 0, 0}, b{0x80005010, FunctionB, kFloats, 0};
  struct Case {
    std::vector<RawDispatchRecord> entries;
    const char* report;
  };
  // After the valid table come the broken shapes: none at all, an odd address, falling order, a
  // double address, and one outside the pages. Then come tables that are well formed but disagree
  // with the registered functions: an unknown address, the wrong function, the wrong mask, a last
  // field of 1 instead of 0, and a function left out.
  const Case cases[] = {
      {{a, b}, "^finalized"},
      {{}, "\\[runtime\\] Invalid generated indirect dispatch table published=0"},
      {{{0x80004002, FunctionA, 0, 0}, b},
       "Malformed generated indirect dispatch entry 0 for profile 'base'"},
      {{b, a}, "Malformed generated indirect dispatch entry 1"},
      {{a, {0x80004000, FunctionB, 0, 0}}, "Malformed generated indirect dispatch entry 1"},
      {{a, b, {0x80009000, FunctionB, 0, 0}}, "Malformed generated indirect dispatch entry 2"},
      {{a, {0x80005000, FunctionB, 0, 0}},
       "Generated indirect dispatch target 0x80005000 is not registered for profile 'base'"},
      {{{0x80004000, FunctionB, 0, 0}, b},
       "Stale generated indirect dispatch winner at 0x80004000 for profile 'base'"},
      {{a, {0x80005010, FunctionB, 0, 0}},
       "Stale generated indirect dispatch winner at 0x80005010"},
      {{{0x80004000, FunctionA, 0, 1}, b}, "Stale generated indirect dispatch winner"},
      {{a}, "profile 'base' omits translated winner 0x80005010"},
  };
  for (const Case& c : cases) {
    // The same table is registered twice on purpose. The first row shows that this is accepted,
    // while a different second table is refused.
    EXPECT_REPORT(
        {
          RegisterBulkTranslatedFunctions(functions, 2);
          const Table table(c.entries);
          RegisterStaticIndirectDispatchTable(&table.table);
          RegisterStaticIndirectDispatchTable(&table.table);
          FinishAndExit();
        },
        c.report);
  }
}

// The native function takes over the address from the base one. The table entry names the very
// same function pointer and is stale all the same, because the winner is no longer a translated
// function.
TEST(FunctionRegistryDeathTest, NativeFunctionsStayOutOfTheDispatchTable) {
  EXPECT_REPORT(
      {
        const auto function = Base(0x80004000, FunctionA);
        RegisterBulkTranslatedFunctions(&function, 1);
        TranslatedFunctionRegistry::Register(
            {.guestAddress = 0x80004000, .invoke = FunctionA, .kind = kNative});
        const Table table({{0x80004000, FunctionA, 0, 0}});
        RegisterStaticIndirectDispatchTable(&table.table);
        FinishAndExit();
      },
      "Stale generated indirect dispatch winner at 0x80004000");
}

TEST(FunctionRegistryDeathTest, RefusesLateAndDoubleRegistration) {
  EXPECT_DEATH(
      {
        TranslatedFunctionRegistry::Finalize();
        TranslatedFunctionRegistry::Register({.guestAddress = 0x80004000, .name = "late"});
      },
      "Attempted to register function after registry was finalized: 0x80004000 'late'");
  // Equal in content but two objects, which is enough to be refused. Each death test runs in its
  // own process, so a Finalize in one doesn't affect the next.
  const Table one({{0x80004000, FunctionA, 0, 0}}), two({{0x80004000, FunctionA, 0, 0}});
  EXPECT_DEATH(
      {
        TranslatedFunctionRegistry::Finalize();
        RegisterStaticIndirectDispatchTable(&one.table);
      },
      "Generated indirect dispatch table registered after finalization");
  EXPECT_DEATH(
      {
        RegisterStaticIndirectDispatchTable(&one.table);
        RegisterStaticIndirectDispatchTable(&two.table);
      },
      "Multiple generated indirect dispatch profiles were linked");
}

// Prints what each lookup finds, before and after the freeze.
[[noreturn]] void PrintLookups() {
  // The host addresses are mere numbers for the lookups to compare; nothing calls them.
  const u64 hostBase = 0x10000000;
  const auto host = [&](u64 offset) {
    return reinterpret_cast<TranslatedFunction>(hostBase + offset);
  };
  // "low" has the lower guest address but the higher host entry, so the two kinds of lookup need
  // separate orders.
  TranslatedFunctionRegistry::Register({.guestAddress = 0x80004000,
                                        .name = "low",
                                        .fprSaveMask = ~0u,
                                        .hostEntry = host(0x100),
                                        .invoke = FunctionA,
                                        .rawDispatchable = 1,
                                        .kind = kNative});
  TranslatedFunctionRegistry::Register(
      {.guestAddress = 0x80005010, .name = "high", .hostEntry = host(0), .invoke = FunctionB});
  const auto print = [&] {
    // Finds the last function that starts at or before the address: none below the first, "low"
    // just under "high", and "high" for whatever lies above.
    for (const u32 address : {0x80003FFFu, 0x80005000u, 0xFFFFFFFFu}) {
      const auto found = FindNearestTranslatedFunction(address);
      std::fprintf(stderr, "%s ", found ? found->name : "-");
    }
    // The first offset wraps to one byte below the base, where nothing is found. A function
    // reaches less than 0x40000 bytes from its entry: "low" begins at 0x100, so 0x400FF still
    // belongs to it and 0x40100 doesn't.
    for (const u64 offset : {~u64{0}, u64{0xFF}, u64{0x100}, u64{0x400FF}, u64{0x40100}}) {
      const auto found = FindTranslatedFunctionByHostAddress(hostBase + offset);
      std::fprintf(stderr, "%s ", found ? found->name : "-");
    }
    // Raw records exist only after the freeze, hence 0/-1/0 in the first line. Afterwards the full
    // mask has shrunk to ffffc000, f14 to f31. "high" was not marked rawDispatchable and is never
    // found this way.
    const RawDispatchRecord* raw = TranslatedFunctionRegistry::FindRawByAddressPtrSlow(0x80004000);
    std::fprintf(stderr, "raw=%x/%d", raw ? raw->fprSaveMask : 0, raw ? raw->preserveGprs : -1);
    std::fprintf(stderr, "/%d\n",
                 TranslatedFunctionRegistry::FindRawByAddressPtrSlow(0x80005010) != nullptr);
  };
  print();
  TranslatedFunctionRegistry::Finalize();
  print();
  std::_Exit(0);
}

TEST(FunctionRegistryDeathTest, FindsFunctionsForDiagnosticsInEitherState) {
  EXPECT_REPORT(PrintLookups(),
                "^- low high - high low low - raw=0/-1/0\n"
                "- low high - high low low - raw=ffffc000/1/0\n$");
}

}  // namespace
