// What a host stack must keep to itself while others run on its thread.
#include "os/host_context.h"

#include <fenv.h>
#include <gtest/gtest.h>
#include <xmmintrin.h>

#include <stdexcept>
#include <string>

namespace {

// The fiber of the test itself, to which Yield and a finished body return.
HostContext::Fiber* s_main = nullptr;

class HostContextTest : public testing::Test {
 protected:
  void SetUp() override { ASSERT_TRUE(HostContext::InitializeScheduler(&s_main)); }
  void TearDown() override { HostContext::ShutdownScheduler(s_main); }
};

// Runs a body on a fiber; Resume continues it until its next Yield or its end.
class Coroutine {
 public:
  // The body doesn't start before the first Resume. The fiber keeps the address of this object,
  // which must therefore stay in place and outlive the body's run.
  explicit Coroutine(void (*body)())
      : body_(body), fiber_(HostContext::Create(256 * 1024, &Enter, this)) {}
  ~Coroutine() { HostContext::Destroy(fiber_); }
  void Resume() { HostContext::Switch(fiber_); }

 private:
  // Leaves by a switch when the body is done, so control goes back to the test. A finished
  // Coroutine must not be resumed again.
  static void Enter(void* self) {
    static_cast<Coroutine*>(self)->body_();
    HostContext::Switch(s_main);
  }
  void (*body_)();
  HostContext::Fiber* fiber_;
};
void Yield() { HostContext::Switch(s_main); }

TEST_F(HostContextTest, OnlyAFiberThreadHasACurrentFiber) {
  EXPECT_TRUE(HostContext::IsCurrent(s_main));
  HostContext::Fiber* again = nullptr;
  EXPECT_TRUE(HostContext::InitializeScheduler(&again));
  EXPECT_EQ(again, s_main);
  HostContext::ShutdownScheduler(s_main);
  EXPECT_EQ(HostContext::Current(), nullptr);
  // Without a current fiber, null still doesn't count as the current one.
  EXPECT_FALSE(HostContext::IsCurrent(nullptr));
}

// Both sides sit in a catch block, each with an exception of its own, and switch there.
TEST_F(HostContextTest, EachStackHandlesItsOwnExceptions) {
  // Static, because a lambda that becomes a plain function pointer can't capture anything.
  static std::string s_caught;
  Coroutine other([] {
    try {
      try {
        throw std::runtime_error("other");
      } catch (...) {
        // Control goes to the test here, which rethrows its own exception and resumes this side
        // from within a second catch block. The rethrow that follows must then find "other" and
        // not "main".
        Yield();
        throw;
      }
    } catch (const std::exception& error) {
      s_caught = error.what();
    }
  });
  try {
    throw std::runtime_error("main");
  } catch (...) {
    other.Resume();
    try {
      throw;
    } catch (const std::exception& error) {
      EXPECT_STREQ(error.what(), "main");
      other.Resume();
    }
  }
  EXPECT_EQ(s_caught, "other");
  EXPECT_EQ(std::current_exception(), nullptr);
}

TEST_F(HostContextTest, SwitchInsideUnwindingKeepsTheCountOfThrownExceptions) {
  static int s_seen = -1;
  // Runs while the test's stack is unwinding with one exception in flight. This stack has thrown
  // nothing, so it must see 0, and the destructor must still see 1 afterwards.
  Coroutine other([] { s_seen = std::uncaught_exceptions(); });
  struct SwitchesWhileUnwinding {
    Coroutine& to;
    ~SwitchesWhileUnwinding() {
      to.Resume();
      EXPECT_EQ(std::uncaught_exceptions(), 1);
    }
  };
  try {
    const SwitchesWhileUnwinding object{other};
    throw 1;
  } catch (int) {
  }
  EXPECT_EQ(s_seen, 0);
}

TEST_F(HostContextTest, EachStackKeepsItsRoundingAndFlushMode) {
  static unsigned s_mode = 0;
  static int s_rounding = 0;
  const unsigned mainMode = _mm_getcsr();
  Coroutine other([] {
    // Sets the two SSE bits that flush tiny results and tiny operands to zero.
    _mm_setcsr(_mm_getcsr() | 0x8040);
    fesetround(FE_UPWARD);  // x87 too
    Yield();
    s_mode = _mm_getcsr() & 0x8040;
    s_rounding = fegetround();
  });
  other.Resume();
  // The low six bits are left out: they are sticky flags that ordinary arithmetic may set at any
  // time.
  EXPECT_EQ(_mm_getcsr() & 0xFFC0, mainMode & 0xFFC0);
  EXPECT_EQ(fegetround(), FE_TONEAREST);
  other.Resume();
  EXPECT_EQ(s_mode, 0x8040u);
  EXPECT_EQ(s_rounding, FE_UPWARD);
}

using HostContextDeathTest = HostContextTest;

// Uses 4 KiB of stack for each level.
[[gnu::noinline]] int Descend(int levels) {
  // Volatile, and read again after the call returns, so the frame is really used and the recursion
  // can't become a loop.
  volatile char frame[4096];
  frame[0] = static_cast<char>(levels);
  return levels == 0 ? 0 : Descend(levels - 1) + frame[0];
}

TEST_F(HostContextDeathTest, OverflowFaultsAtTheGuardPage) {
  // Levels 100 to 0 need 101 * 4 KiB = 404 KiB, more than the 256 KiB of a Coroutine's stack.
  Coroutine deep([] { Descend(100); });
  EXPECT_DEATH(deep.Resume(), "");
}

TEST_F(HostContextDeathTest, AnExceptionCannotLeaveAStack) {
  // No handler exists on the fiber's stack, and the search doesn't go on to the stack that resumed
  // it, so the program terminates with this text.
  Coroutine throwing([] { throw std::runtime_error("lost on its own stack"); });
  EXPECT_DEATH(throwing.Resume(), "lost on its own stack");
}

}  // namespace
