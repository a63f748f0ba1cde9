// What the game's operating system keeps in guest memory: threads, their queues, mutexes, and the
// words that say who runs.
//
// The records belong to the game, which may read and copy them at any time. So nothing of them is
// kept on the host, and every change is made as the console's own library would make it.
#pragma once

#include "drifmoor/guest_field.h"

inline constexpr s32 kPriorities = 32;  // 0 is the most urgent

enum ThreadState : u16 {
  kThreadFree = 0,
  kThreadReady = 1,
  kThreadRunning = 2,
  kThreadWaiting = 4,
  kThreadExited = 8,  // until another thread joins or detaches it
};

// The saved registers of a thread, or of an interrupted one.
struct OSContext {
  u32 address;

  Field<u32> Gpr(u32 index) const { return {address + index * 4}; }
  Field<u32> Cr() const { return {address + 0x080}; }
  Field<u32> Lr() const { return {address + 0x084}; }
  Field<u32> Ctr() const { return {address + 0x088}; }
  Field<u32> Xer() const { return {address + 0x08C}; }
  Field<u32> FprWord(u32 index) const { return {address + 0x090 + index * 4}; }
  Field<u32> Fpscr() const { return {address + 0x194}; }
  Field<u32> Srr0() const { return {address + 0x198}; }
  Field<u32> Srr1() const { return {address + 0x19C}; }
  Field<u16> Mode() const { return {address + 0x1A0}; }
  Field<u16> State() const { return {address + 0x1A2}; }  // 1: holds floats, 2: interrupts were on
  Field<u32> Gqr(u32 index) const { return {address + 0x1A4 + index * 4}; }
  Field<u32> PairedWord(u32 index) const { return {address + 0x1C8 + index * 4}; }
};

// A list of threads, or of mutexes.
struct GuestList {
  u32 address;

  Field<u32> Head() const { return {address}; }
  Field<u32> Tail() const { return {address + 4}; }
  void Clear() const {
    Head() = 0;
    Tail() = 0;
  }
};

struct OSThread {
  u32 address;

  OSContext Context() const { return {address}; }
  Field<u16> State() const { return {address + 0x2C8}; }
  Field<u16> Attributes() const { return {address + 0x2CA}; }
  bool Detached() const { return (Attributes() & 1) != 0; }
  Field<s32> Suspend() const { return {address + 0x2CC}; }  // above 0: on no run queue
  Field<s32> Priority() const { return {address + 0x2D0}; }
  Field<s32> BasePriority() const { return {address + 0x2D4}; }
  Field<u32> ExitValue() const { return {address + 0x2D8}; }
  Field<u32> Queue() const { return {address + 0x2DC}; }  // 0: in none
  Field<u32> Next() const { return {address + 0x2E0}; }
  Field<u32> Previous() const { return {address + 0x2E4}; }
  GuestList Joiners() const { return {address + 0x2E8}; }
  Field<u32> WaitMutex() const { return {address + 0x2F0}; }
  GuestList OwnedMutexes() const { return {address + 0x2F4}; }
  Field<u32> NextActive() const { return {address + 0x2FC}; }
  Field<u32> PreviousActive() const { return {address + 0x300}; }
  Field<u32> StackBase() const { return {address + 0x304}; }
  Field<u32> StackEnd() const { return {address + 0x308}; }
  Field<u32> Specific(u32 index) const { return {address + 0x30C + index * 4}; }  // 0 to 2
};

struct OSMutex {
  u32 address;

  GuestList Waiters() const { return {address}; }  // most urgent first
  Field<u32> Owner() const { return {address + 0x08}; }
  Field<s32> LockCount() const { return {address + 0x0C}; }
  Field<u32> NextOwned() const { return {address + 0x10}; }
  Field<u32> PreviousOwned() const { return {address + 0x14}; }
};

// ---- Words of the operating system

inline constexpr Field<u32> kCurrentPhysicalContext{0x800000C0};
inline constexpr Field<u32> kCurrentContext{0x800000D4};
inline constexpr Field<u32> kFloatOwner{0x800000D8};
inline constexpr Field<u32> kCurrentThread{0x800000E4};  // 0 while nothing runs
inline constexpr GuestList kActiveThreads{0x800000DC};   // all that were created and not yet freed
inline constexpr Field<u64> kSystemTimeOffset{0x800030D8};

// ---- Words of this game's build

inline constexpr OSThread kDefaultThread{0x80347498};  // the one on which the game starts
inline constexpr OSContext kIdleContext{0x803478B0};
inline constexpr Field<u32> kSchedulerNesting{0x80386918};  // not 0: no thread may be switched
inline constexpr Field<u32> kRescheduleWanted{0x8038691C};
inline constexpr Field<u32> kReadyPriorities{
    0x80386920};  // bit 0x80000000 >> p: its queue holds one
inline constexpr Field<u32> kSwitchCallback{0x80385AE0};
inline constexpr u32 kRunQueues = 0x803477B0;  // 32 lists
