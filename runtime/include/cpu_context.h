// The guest processor's register file.
//
// Every translated guest function takes one CpuContext and returns nothing: it finds its arguments
// in r3 upwards and leaves its result in r3 (64-bit results in r3 and r4). Values are host-endian
// here; guest memory stays big-endian.
//
// The record is copied byte for byte and translated code is compiled against its layout, so it has
// no constructor, no virtual function and no host pointer, and its offsets never move.
#pragma once

#include <bit>
#include <cstddef>
#include <type_traits>

#include "platform/types.h"

struct CpuContext {
  u32 gpr[32];  // r1 stack pointer, r2 and r13 small-data bases
  u32 cr;       // field 0 in the top four bits; in a field LT 8, GT 4, EQ 2, SO 1
  u32 lr;
  u32 ctr;
  u32 xer;    // SO 0x80000000, OV 0x40000000, CA 0x20000000, string length 0x7F
  u32 fpscr;  // NI 0x4 (flush denormals), RN 0x3
  u32 pc;     // not tracked by translated code, may be stale
  // Raw slots: a double, or a pair of singles with ps0 in the high word and ps1 in the low word.
  u64 fpr[32];
  u32 gqr[8];  // quantisation registers of the paired-single loads and stores
  u32 hid0;
  u32 hid1;
  u32 hid2;  // 0x10000000 locked cache enabled
  u32 srr0;
  u32 srr1;
  u32 msr;  // EE 0x8000
};

static_assert(std::is_trivial_v<CpuContext> && std::is_standard_layout_v<CpuContext>);
static_assert(offsetof(CpuContext, gpr) == 0);
static_assert(offsetof(CpuContext, cr) == 128);
static_assert(offsetof(CpuContext, lr) == 132);
static_assert(offsetof(CpuContext, ctr) == 136);
static_assert(offsetof(CpuContext, xer) == 140);
static_assert(offsetof(CpuContext, fpscr) == 144);
static_assert(offsetof(CpuContext, pc) == 148);
static_assert(offsetof(CpuContext, fpr) == 152);
static_assert(offsetof(CpuContext, gqr) == 408);
static_assert(offsetof(CpuContext, hid0) == 440);
static_assert(offsetof(CpuContext, hid1) == 444);
static_assert(offsetof(CpuContext, hid2) == 448);
static_assert(offsetof(CpuContext, srr0) == 452);
static_assert(offsetof(CpuContext, srr1) == 456);
static_assert(offsetof(CpuContext, msr) == 460);
static_assert(sizeof(CpuContext) == 464);

// A translated guest function, or a host function that stands in for one.
using TranslatedFunction = void (*)(CpuContext*);

inline constexpr u32 kFpscrNi = 0x00000004;

// A slot's double, for registers that hold one. Pairs stay u64.
inline f64 FprDouble(const CpuContext& context, u32 index) {
  return std::bit_cast<f64>(context.fpr[index]);
}
inline void SetFprDouble(CpuContext& context, u32 index, f64 value) {
  context.fpr[index] = std::bit_cast<u64>(value);
}
