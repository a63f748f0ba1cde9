// The command processor's registers: where the graphics processor reads its command FIFO, and the
// breakpoint at which it stops.
//
// The read pointer is not a real one: commands are taken in at once, so it catches up with the
// write pointer whenever somebody looks, unless it stands at the breakpoint.
//
// Threads: the main thread writes, the graphics consumer thread reads too; hence atomics.
#pragma once

#include <array>
#include <atomic>

#include "platform/types.h"

// Byte offsets of the registers that other files use. Pointers take two registers each.
inline constexpr u32 kCpStatus = 0x00;
inline constexpr u32 kCpControl = 0x02;
inline constexpr u32 kCpWritePointer = 0x34;
inline constexpr u32 kCpReadPointer = 0x38;
inline constexpr u32 kCpBreakpoint = 0x3C;

// Bits of the control register.
inline constexpr u16 kCpReadEnable = 0x01;
inline constexpr u16 kCpBreakpointEnable = 0x02;
inline constexpr u16 kCpLink = 0x10;  // the processor's FIFO is also the graphics FIFO
inline constexpr u16 kCpBreakpointInterrupt = 0x20;
// Bits of the status register.
inline constexpr u16 kCpIdle = 0x0C;
inline constexpr u16 kCpBreakpointReached = 0x10;

// The bare register: reading it computes nothing, writing it starts nothing.
extern std::array<std::atomic<u16>, 64> g_kelvaneCpRegisters;
inline std::atomic<u16>& KelvaneCpRegister(u32 byteOffset) {
  return g_kelvaneCpRegisters[byteOffset / 2];
}
// A 32-bit value kept in two registers, the low half first.
u32 KelvaneCpPair(u32 byteOffset);
// Recomputes the status register, and with it the read pointer.
void KelvaneCpUpdateStatus();

u16 ReadKelvaneCp(u32 byteOffset);
void WriteKelvaneCp(u32 byteOffset, u16 value);

// The reader stands at a breakpoint: commands must wait.
bool KelvaneGpuCpReadBlocked();
// The game asked to be interrupted at the breakpoint, and it is reached.
bool KelvaneGpuCpInterruptPending();
// The same question, cheap enough for every interrupt poll; it may say yes too early.
bool MemoryKelvaneCpBreakpointPollReady();
// The consumer thread is still working towards a breakpoint that the game asked about.
bool KelvaneCpBreakpointOnItsWay();
