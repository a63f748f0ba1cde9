#include "platform/thread.h"

#include <pthread.h>
#include <sched.h>
#include <sys/resource.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <algorithm>
#include <fstream>
#include <set>
#include <string>

namespace platform {

void NameCurrentThread(std::string_view name) {
  constexpr u64 kLongest = 15;  // the system refuses longer ones
  pthread_setname_np(pthread_self(), std::string(name.substr(0, kLongest)).c_str());
}

bool SetCurrentThreadPriority(ThreadPriority priority) {
  int nice = 0;
  switch (priority) {
    case ThreadPriority::BelowNormal: nice = 5; break;
    case ThreadPriority::Normal: nice = 0; break;
    case ThreadPriority::AboveNormal: nice = -5; break;
    case ThreadPriority::High: nice = -10; break;
  }
  // On Linux a nice value belongs to a single thread, whatever the name of the call says.
  return setpriority(PRIO_PROCESS, CurrentThreadId(), nice) == 0;
}

u32 CurrentThreadId() { return static_cast<u32>(syscall(SYS_gettid)); }

ProcessorCounts CountProcessors() {
  cpu_set_t allowed;
  CPU_ZERO(&allowed);
  if (sched_getaffinity(0, sizeof allowed, &allowed) != 0) return {1, 1};

  // Hardware threads of one core show the same list of siblings.
  std::set<std::string> cores;
  u32 logical = 0;
  for (int cpu = 0; cpu < CPU_SETSIZE; ++cpu) {
    if (!CPU_ISSET(cpu, &allowed)) continue;
    ++logical;
    std::ifstream file("/sys/devices/system/cpu/cpu" + std::to_string(cpu) +
                       "/topology/thread_siblings_list");
    std::string siblings;
    if (!std::getline(file, siblings)) siblings = "alone " + std::to_string(cpu);
    cores.insert(siblings);
  }
  return {std::max(logical, 1u), std::max(static_cast<u32>(cores.size()), 1u)};
}

}  // namespace platform
