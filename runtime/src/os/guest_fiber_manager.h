// Turns the main thread into a fiber for the time that guest code runs on it.
//
// Guest threads run on host continuations (host_continuations.h), which refuse a thread that is not
// a fiber. Called by start-up and shutdown.
#pragma once

namespace Fiber {

class GuestFiberManager {
 public:
  // A second call does nothing. Failure is fatal to the process.
  static void Initialize();
  static void Shutdown();
  static bool IsInitialized();
};

}  // namespace Fiber
