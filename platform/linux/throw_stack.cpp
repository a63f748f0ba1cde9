// Remembers where exceptions are thrown: once one is caught, its stack is gone.
//
// The program's own __cxa_throw stands in front of the compiler library's. It costs a few
// microseconds a throw, and exceptions are rare here.
#include <dlfcn.h>
#include <execinfo.h>

#include <exception>
#include <typeinfo>

#include "platform/host_stack.h"

namespace {

constexpr int kMaxFrames = 64;

struct LastThrow {
  const void* object = nullptr;
  int count = 0;
  void* addresses[kMaxFrames];
};
thread_local constinit LastThrow t_lastThrow{};

// The compiler library keeps nothing but the exception's address in it.
const void* ObjectOf(const std::exception_ptr& exception) {
  static_assert(sizeof exception == sizeof(void*));
  return *reinterpret_cast<const void* const*>(&exception);
}

}  // namespace

extern "C" [[noreturn]] void __cxa_throw(void* object, std::type_info* type,
                                         void (*destructor)(void*)) {
  using Throw = void (*)(void*, std::type_info*, void (*)(void*));
  static const Throw original = reinterpret_cast<Throw>(dlsym(RTLD_NEXT, "__cxa_throw"));
  t_lastThrow.object = object;
  t_lastThrow.count = backtrace(t_lastThrow.addresses, kMaxFrames);
  original(object, type, destructor);
  __builtin_unreachable();
}

std::vector<platform::HostFrame> platform::StackOfCurrentException() noexcept try {
  const std::exception_ptr current = std::current_exception();
  std::vector<HostFrame> frames;
  if (!current || ObjectOf(current) != t_lastThrow.object) return frames;
  for (int i = 1; i < t_lastThrow.count; ++i) {  // without __cxa_throw itself
    frames.push_back(DescribeHostAddress(reinterpret_cast<u64>(t_lastThrow.addresses[i])));
  }
  return frames;
} catch (...) {
  return {};
}
