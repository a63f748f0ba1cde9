// Runs a program to its end and collects what it writes.
#pragma once

#include <filesystem>
#include <functional>
#include <string>
#include <vector>

struct ProgramRun {
  int exitCode = -1;   // -1: ended by a signal, -2: didn't end in time and was killed
  std::string output;  // standard output and error, mixed
};

struct ProgramSetup {
  std::filesystem::path program;
  std::vector<std::string> arguments;
  std::vector<std::string> environment;  // "NAME=value", added to this process's own; "NAME" unsets
  int seconds = 60;
  // Called with the process id and the output whenever some has arrived.
  std::function<void(int process, const std::string& output)> watch;
};

ProgramRun RunToEnd(const ProgramSetup& setup);
