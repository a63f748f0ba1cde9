// A chat program that a test plays the part of.
#pragma once

#include <gtest/gtest.h>
#include <poll.h>
#include <sys/socket.h>
#include <sys/un.h>
#include <unistd.h>

#include <chrono>
#include <filesystem>
#include <string>

#include "platform/types.h"

struct Frame {
  // No test sends or expects 99, so a default Frame stands for "nothing came" and can be told from
  // a real message with empty text.
  u32 opcode = 99;
  std::string text;
};

inline constexpr const char* kReady = R"({"cmd":"DISPATCH","evt":"READY"})";

class ChatProgram {
 public:
  explicit ChatProgram(const std::filesystem::path& path)
      : listener_(socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0)) {
    sockaddr_un address{};
    address.sun_family = AF_UNIX;
    // The address starts zeroed and the copy stops one byte short, so the path stays terminated. A
    // longer path is cut.
    path.native().copy(address.sun_path, sizeof address.sun_path - 1);
    if (bind(listener_, reinterpret_cast<sockaddr*>(&address), sizeof address) != 0 ||
        listen(listener_, 4) != 0) {
      ADD_FAILURE() << "cannot listen";
    }
  }
  ~ChatProgram() {
    close(caller_);
    close(listener_);
  }

  bool IsCalled(std::chrono::milliseconds patience = std::chrono::seconds(5)) {
    if (!HasInput(listener_, patience)) return false;
    // A new call replaces the old one, which is hung up here. Before the first call this closes
    // -1, which merely fails.
    close(caller_);
    caller_ = accept4(listener_, nullptr, nullptr, SOCK_CLOEXEC);
    return true;
  }
  // Empty when nothing comes, or the caller hangs up.
  Frame Hear(std::chrono::milliseconds patience = std::chrono::seconds(5)) {
    u32 header[2];
    // A hang-up wakes the poll as well, but then fewer than 8 bytes come and the empty Frame is
    // returned. The header is the opcode, then the length of the text.
    if (!HasInput(caller_, patience) || recv(caller_, header, 8, MSG_WAITALL) != 8) return {};
    Frame frame{header[0], std::string(header[1], ' ')};
    recv(caller_, frame.text.data(), frame.text.size(), MSG_WAITALL);
    return frame;
  }
  void Say(const std::string& text, u32 opcode = 1) {
    const u32 header[] = {opcode, static_cast<u32>(text.size())};
    // Without MSG_NOSIGNAL, writing to a caller that has hung up would end the test by SIGPIPE.
    send(caller_, header, 8, MSG_NOSIGNAL);
    send(caller_, text.data(), text.size(), MSG_NOSIGNAL);
  }
  // A call with its greeting. Gives the application that called.
  std::string Greet() {
    if (!IsCalled()) return "nobody called";
    const Frame greeting = Hear();
    EXPECT_EQ(greeting.opcode, 0u);
    Say(kReady);
    return greeting.text;
  }

 private:
  static bool HasInput(int socket, std::chrono::milliseconds patience) {
    pollfd waiting{socket, POLLIN, 0};
    return poll(&waiting, 1, static_cast<int>(patience.count())) > 0;
  }
  int listener_;
  int caller_ = -1;
};
