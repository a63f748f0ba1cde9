/*
 * Keeps the handle of the main thread's scheduler fiber, which also serves as the mark that
 * initialization has happened. Initialize must come before the first guest thread switch, since
 * binding the root continuation needs a running fiber.
 */
#include "os/guest_fiber_manager.h"

#include <cstdlib>
#include <iostream>

#include "diagnostics/fatal_report.h"
#include "os/host_context.h"

namespace Fiber {

namespace {

HostContext::Fiber* g_schedulerFiber = nullptr;  // main thread only

}  // namespace

void GuestFiberManager::Initialize() {
  if (IsInitialized()) return;
  if (HostContext::InitializeScheduler(&g_schedulerFiber)) return;
  std::cerr << "[os] FATAL: Failed to initialize scheduler context!\n";
  AbortWithReport("guest scheduler initialization failed",
                  "The host could not create the scheduler context required to run guest "
                  "threads.");
}

void GuestFiberManager::Shutdown() {
  HostContext::ShutdownScheduler(g_schedulerFiber);
  // Lets a later Initialize ask for a scheduler again.
  g_schedulerFiber = nullptr;
}

bool GuestFiberManager::IsInitialized() { return g_schedulerFiber != nullptr; }

}  // namespace Fiber
