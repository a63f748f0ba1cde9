// Ends a piece of work at every moment at which the host's files can have changed.
#pragma once

#include <functional>

// Runs `work` in a process of its own, again and again, and kills it as it enters or leaves its
// first system call, its second one, and so on, until one run gets to its end. `prepare` comes
// before each run, `check` after it. Returns how many runs were killed; -1 when the system doesn't
// let us watch.
int KillAtEachSystemCall(const std::function<void()>& prepare, const std::function<void()>& work,
                         const std::function<void(int moment)>& check);
