// Remembers where exceptions are thrown: once one is caught, its stack is gone.
//
// The program's own __cxa_throw stands in front of the compiler library's. It costs a few
// microseconds a throw, and exceptions are rare here.
#include <dlfcn.h>
#include <execinfo.h>

#include <exception>
#include <mutex>
#include <typeinfo>

#include "platform/host_stack.h"

namespace {

constexpr int kMaxFrames = 64;

struct Throw {
  const void* object = nullptr;
  int count = 0;
  void* addresses[kMaxFrames];
};

// The last few of all threads: an exception may be carried to another thread and reported there.
constexpr u32 kKeptThrows = 16;
constinit std::mutex g_mutex;
constinit Throw g_throws[kKeptThrows]{};  // under g_mutex
constinit u32 g_next = 0;                 // under g_mutex

[[gnu::noinline]] void Remember(const void* object) {
  Throw made;
  made.object = object;
  made.count = backtrace(made.addresses, kMaxFrames);
  const std::lock_guard lock(g_mutex);
  // Memory is used again: an older exception may have had the same address.
  for (Throw& kept : g_throws) {
    if (kept.object == object) kept.object = nullptr;
  }
  g_throws[g_next++ % kKeptThrows] = made;
}

Throw Find(const void* object) {
  const std::lock_guard lock(g_mutex);
  for (const Throw& kept : g_throws) {
    if (kept.object == object) return kept;
  }
  return {};
}

// The compiler library keeps nothing but the exception's address in it.
const void* ObjectOf(const std::exception_ptr& exception) {
  static_assert(sizeof exception == sizeof(void*));
  return *reinterpret_cast<const void* const*>(&exception);
}

}  // namespace

extern "C" [[noreturn]] void __cxa_throw(void*, std::type_info*, void (*)(void*));

void __cxa_throw(void* object, std::type_info* type, void (*destructor)(void*)) {
  using Function = void (*)(void*, std::type_info*, void (*)(void*));
  static const Function original = reinterpret_cast<Function>(dlsym(RTLD_NEXT, "__cxa_throw"));
  Remember(object);
  original(object, type, destructor);
  __builtin_unreachable();
}

std::vector<platform::HostFrame> platform::StackOfCurrentException() noexcept try {
  const std::exception_ptr current = std::current_exception();
  std::vector<HostFrame> frames;
  if (!current) return frames;
  const Throw made = Find(ObjectOf(current));
  constexpr int kOwnFrames = 2;  // Remember and __cxa_throw
  for (int i = kOwnFrames; i < made.count; ++i) {
    frames.push_back(DescribeHostAddress(reinterpret_cast<u64>(made.addresses[i])));
  }
  return frames;
} catch (...) {
  return {};
}
