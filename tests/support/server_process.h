// A server program that isn't ours, for as long as the object lives. It ends with the test, even
// when that crashes.
#pragma once

#include <filesystem>
#include <string>
#include <vector>

#include "platform/types.h"

class ServerProcess {
 public:
  // `command` is looked up like a shell's; it serves a port that the system chooses and prints it
  // behind `beforePort`. Throws std::runtime_error when it doesn't within ten seconds.
  ServerProcess(const std::vector<std::string>& command, const std::string& beforePort,
                const std::filesystem::path& folder = ".");
  ~ServerProcess();
  ServerProcess(const ServerProcess&) = delete;
  ServerProcess& operator=(const ServerProcess&) = delete;

  u16 Port() const { return port_; }
  // What it has printed until now. Waits up to ten seconds for a part of it.
  const std::string& OutputWith(const std::string& part);

 private:
  int process_ = -1;
  int output_ = -1;
  std::string text_;
  u16 port_ = 0;
};
