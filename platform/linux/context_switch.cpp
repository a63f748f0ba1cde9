#include "platform/context_switch.h"

#include <sys/mman.h>
#include <unistd.h>

#include <new>

extern "C" void platform_stack_bottom();

namespace platform {

namespace {

// The layout that context_switch_x86_64.S saves and loads.
struct SavedRegisters {
  u32 mxcsr;
  u16 x87Control;
  u64 r12, r13, r14, r15, rbx, rbp;
  u64 continueAt;
};
static_assert(sizeof(SavedRegisters) == 0x40);

}  // namespace

GuardedStack::GuardedStack(u64 size) {
  const u64 page = static_cast<u64>(sysconf(_SC_PAGESIZE));
  const u64 usable = (size + page - 1) / page * page;
  mappedSize_ = usable + page;
  mapping_ = mmap(nullptr, mappedSize_, PROT_READ | PROT_WRITE,
                  MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE | MAP_STACK, -1, 0);
  if (mapping_ == MAP_FAILED) throw std::bad_alloc();
  // A huge page would make two MiB of a shallow stack resident. Refused is as good.
  madvise(mapping_, mappedSize_, MADV_NOHUGEPAGE);
  if (mprotect(mapping_, page, PROT_NONE) != 0) {
    munmap(mapping_, mappedSize_);
    throw std::bad_alloc();
  }
  top_ = static_cast<u8*>(mapping_) + mappedSize_;
}

GuardedStack::~GuardedStack() { munmap(mapping_, mappedSize_); }

SuspendedStack PrepareStack(void* top, StackEntry entry, void* argument) {
  // 16 spare bytes keep the bottom frame's stack pointer aligned and inside the stack.
  auto* registers = reinterpret_cast<SavedRegisters*>(static_cast<u8*>(top) - 16) - 1;
  *registers = {};
  asm volatile("stmxcsr %0" : "=m"(registers->mxcsr));
  asm volatile("fnstcw %0" : "=m"(registers->x87Control));
  registers->r12 = reinterpret_cast<u64>(entry);
  registers->r13 = reinterpret_cast<u64>(argument);
  registers->continueAt = reinterpret_cast<u64>(&platform_stack_bottom);
  return registers;
}

}  // namespace platform
