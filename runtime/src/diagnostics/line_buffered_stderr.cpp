#include "diagnostics/line_buffered_stderr.h"

#include <cstdio>
#include <iostream>
#include <streambuf>
#include <string>

namespace {

// Text of this thread that no line feed has ended yet. A plain pointer, because reports still
// write lines after the thread's objects are destroyed.
thread_local constinit std::string* t_pending = nullptr;

struct PendingOwner {
  ~PendingOwner() {
    delete t_pending;
    t_pending = nullptr;
  }
};

std::string& Pending() {
  if (!t_pending) {
    t_pending = new std::string;
    static thread_local const PendingOwner t_owner;
    (void)t_owner;
  }
  return *t_pending;
}

class LineBufferedStderr : public std::streambuf {
 protected:
  std::streamsize xsputn(const char* text, std::streamsize size) override {
    const std::string_view added(text, static_cast<size_t>(size));
    Pending().append(added);
    if (added.find('\n') != std::string_view::npos) HandOn();
    return size;
  }

  int_type overflow(int_type character) override {
    if (traits_type::eq_int_type(character, traits_type::eof())) return 0;
    Pending().push_back(traits_type::to_char_type(character));
    if (character == '\n') HandOn();
    return character;
  }

  int sync() override {
    HandOn();
    return 0;
  }

 private:
  static void HandOn() {
    std::string& pending = Pending();
    if (pending.empty()) return;
    std::fwrite(pending.data(), 1, pending.size(), stderr);
    pending.clear();
  }
};

}  // namespace

void InstallLineBufferedStderr() {
  static auto& buffer = *new LineBufferedStderr;  // std::cerr lives for ever
  std::cerr.rdbuf(&buffer);
  std::cerr.clear();
  std::cerr.unsetf(std::ios::unitbuf);
}
