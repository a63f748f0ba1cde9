// What happens when the process ends outside RuntimeMain's own error handling.
#pragma once

// Turns abort, std::terminate and an exit with an unreported error code into the fatal report.
// Called once, after the transcript is open.
void InstallProcessHandlers();

// While the game runs, an exit from inside it ends the process at once: threads are at work whose
// objects the usual farewell would destroy.
class RunningGame {
 public:
  RunningGame();
  ~RunningGame();
  RunningGame(const RunningGame&) = delete;
  RunningGame& operator=(const RunningGame&) = delete;
};
