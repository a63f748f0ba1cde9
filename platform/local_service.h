// A conversation with another program of the same user, through a socket in the file system.
//
// Nothing here waits longer than it is told to, and Interrupt ends every wait at once. One thread
// talks; any thread may interrupt.
#pragma once

#include <filesystem>

#include "platform/types.h"

namespace platform {

// The folder in which this user's programs keep such sockets.
std::filesystem::path ServiceFolder();

class LocalService {
 public:
  LocalService();
  ~LocalService();
  LocalService(const LocalService&) = delete;
  LocalService& operator=(const LocalService&) = delete;

  // False when nobody listens there. An open conversation is closed first.
  bool Open(const std::filesystem::path& socket);
  void Close();
  bool IsOpen() const { return socket_ != -1; }

  // All bytes within the time, or false.
  bool Send(const void* bytes, u64 count, int milliseconds);
  bool Receive(void* bytes, u64 count, int milliseconds);
  // Throws away what has arrived and nobody reads.
  void Drain();

  // From now on every wait fails at once.
  void Interrupt();

 private:
  bool Wait(short events, s64 deadlineNanos) const;

  int socket_ = -1;
  int interrupt_ = -1;
};

}  // namespace platform
