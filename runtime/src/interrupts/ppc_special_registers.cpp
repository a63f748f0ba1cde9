// mfspr, mtspr and sc.
#include <fmt/format.h>

#include <bitset>
#include <cstdio>

#include "interrupts/locked_cache_dma.h"
#include "ppc_helpers.h"

namespace {

enum Spr : u32 {
  kXer = 1,
  kLr = 8,
  kCtr = 9,
  kDecrementer = 22,
  kSrr0 = 26,
  kSrr1 = 27,
  kTimeBaseLower = 268,
  kTimeBaseUpper = 269,
  kProcessorVersion = 287,
  kGqr0 = 912,
  kHid2 = 920,
  kDmaUpper = 922,
  kDmaLower = 923,
  kHid0 = 1008,
  kHid1 = 1009,
};

constexpr u32 kSprCount = 2048;

// Guest CPU thread only.
struct SpecialRegisters {
  u32 shadow[kSprCount];  // every register that is held nowhere else: plain storage
  std::bitset<kSprCount> warnedReads;
  std::bitset<kSprCount> warnedWrites;
  u32 dmaUpper;
  u32 dmaLower;
};
SpecialRegisters g_registers{};

// Registers that the game saves, restores and sets up without expecting anything of them.
constexpr bool IsPlainStorage(u32 spr) {
  switch (spr) {
    case kDecrementer:
    case 952:
    case 953:
    case 954:
    case 956:
    case 957:
    case 958:  // performance monitor
    case 1011:
    case 1017:  // HID4, L2 cache control
      return true;
    default: return false;
  }
}

// Where a context holds a register; null for all others.
u32* InContext(CpuContext& context, u32 spr) {
  if (spr >= kGqr0 && spr < kGqr0 + 8) return &context.gqr[spr - kGqr0];
  switch (spr) {
    case kXer: return &context.xer;
    case kLr: return &context.lr;
    case kCtr: return &context.ctr;
    case kSrr0: return &context.srr0;
    case kSrr1: return &context.srr1;
    case kHid0: return &context.hid0;
    case kHid1: return &context.hid1;
    case kHid2: return &context.hid2;
    default: return nullptr;
  }
}

// Without a current context its registers read 0 and forget what is written.
u32* HeldByCurrentContext(u32 spr) {
  static CpuContext none;
  if (g_currentCpuContext) return InContext(*g_currentCpuContext, spr);
  none = {};
  return InContext(none, spr);
}

void WarnOnce(std::bitset<kSprCount>& warned, u32 spr, const char* operation) {
  if (spr < kSprCount) {
    if (warned[spr]) return;
    warned[spr] = true;
  }
  fmt::print(stderr, "[runtime] PPC_{} unhandled SPR {} (defaulting to 0)\n", operation, spr);
  std::fflush(stderr);
}

}  // namespace

u32 PPC_ReadSpr(u32 spr) {
  if (const u32* held = HeldByCurrentContext(spr)) return *held;
  switch (spr) {
    case kTimeBaseLower: return PPC_Mftb();
    case kTimeBaseUpper: return PPC_Mftbu();
    case kProcessorVersion: return 0x00087200;
    case kDmaUpper: return g_registers.dmaUpper;
    case kDmaLower: return g_registers.dmaLower;
    default: break;
  }
  if (!IsPlainStorage(spr)) WarnOnce(g_registers.warnedReads, spr, "ReadSpr");
  return spr < kSprCount ? g_registers.shadow[spr] : 0;
}

void PPC_WriteSpr(u32 spr, u32 value) {
  if (u32* held = HeldByCurrentContext(spr)) {
    *held = value;
    return;
  }
  if (spr == kDmaUpper) {
    g_registers.dmaUpper = value;
    return;
  }
  if (spr == kDmaLower) {
    g_registers.dmaLower = value;
    if ((value & KelvaneLockedCacheDma::kTrigger) == 0) return;
    KelvaneLockedCacheDma::Run(KelvaneLockedCacheDma::Decode(g_registers.dmaUpper, value));
    g_registers.dmaLower &= ~KelvaneLockedCacheDma::kTrigger;  // the game waits for this
    return;
  }
  if (!IsPlainStorage(spr)) WarnOnce(g_registers.warnedWrites, spr, "WriteSpr");
  if (spr < kSprCount) g_registers.shadow[spr] = value;
}

// The system call has no work left on the host: the console's only handler synchronised caches.
u32 OSSystemCall() { return 0; }
