// Runs a program without a sound card and records what it plays:
//   record_sound <file.wav> <program> [arguments]
//
// SDL's driver for files keeps time by sleeping, which drifts by a percent: recordings get gaps.
// Here it writes into a pipe instead, and this end takes the sound at the exact rate, as a card
// would.
#include <fcntl.h>
#include <poll.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <string>
#include <thread>
#include <vector>

#include "platform/types.h"

namespace {

// What the driver offers unless told otherwise, and what the game then asks for.
constexpr u32 kRate = 44100;
constexpr u32 kFrameBytes = 2 * sizeof(f32);

using Clock = std::chrono::steady_clock;

class WaveFile {
 public:
  explicit WaveFile(const char* path) : file_(std::fopen(path, "wb")) {
    if (file_) WriteHeader();
  }
  ~WaveFile() {
    if (!file_) return;
    std::rewind(file_);
    WriteHeader();
    std::fclose(file_);
  }
  WaveFile(const WaveFile&) = delete;
  WaveFile& operator=(const WaveFile&) = delete;

  explicit operator bool() const { return file_ != nullptr; }
  void Write(const std::vector<u8>& sound, size_t bytes) {
    size_ += static_cast<u32>(std::fwrite(sound.data(), 1, bytes, file_));
  }

 private:
  void Text(const char* text) { std::fwrite(text, 1, 4, file_); }
  template <typename T>
  void Number(T value) {
    std::fwrite(&value, sizeof value, 1, file_);
  }
  void WriteHeader() {
    Text("RIFF"), Number<u32>(36 + size_), Text("WAVE");
    Text("fmt "), Number<u32>(16), Number<u16>(3), Number<u16>(2);  // floats, stereo
    Number<u32>(kRate), Number<u32>(kRate * kFrameBytes), Number<u16>(kFrameBytes), Number<u16>(32);
    Text("data"), Number<u32>(size_);
  }

  std::FILE* file_;
  u32 size_ = 0;
};

// Until the program closes the pipe.
void Record(int pipe, WaveFile& file) {
  std::vector<u8> sound(kRate * kFrameBytes);
  u64 taken = 0;
  const Clock::time_point start = Clock::now();
  for (;;) {
    const std::chrono::duration<f64> passed = Clock::now() - start;
    const u64 due = static_cast<u64>(passed.count() * kRate) * kFrameBytes;
    if (due <= taken) {
      std::this_thread::sleep_for(std::chrono::milliseconds(4));
      continue;
    }
    const ssize_t got = read(pipe, sound.data(), std::min<u64>(due - taken, sound.size()));
    if (got <= 0) return;
    file.Write(sound, static_cast<size_t>(got));
    taken += static_cast<u64>(got);
  }
}

}  // namespace

int main(int argc, char** argv) {
  if (argc < 3) {
    std::fputs("usage: record_sound <file.wav> <program> [arguments]\n", stderr);
    return 2;
  }
  const std::string pipeName = std::string(argv[1]) + ".pipe";
  unlink(pipeName.c_str());
  WaveFile file(argv[1]);
  if (!file || mkfifo(pipeName.c_str(), 0600) != 0) {
    std::fprintf(stderr, "record_sound: can't write beside %s\n", argv[1]);
    return 1;
  }
  setenv("SDL_AUDIO_DRIVER", "disk", 1);
  setenv("SDL_AUDIO_DISK_OUTPUT_FILE", pipeName.c_str(), 1);
  // The pipe gives the pace. The driver waits for it with the device locked, so it also has to
  // sleep: a program that closes its output would not get the lock for seconds.
  setenv("SDL_AUDIO_DISK_TIMESCALE", "0.5", 1);
  const pid_t program = fork();
  if (program == 0) {
    execvp(argv[2], argv + 2);
    std::perror(argv[2]);
    _exit(127);
  }

  // A program that never opens its sound output would leave a plain open waiting for ever.
  int status = 0;
  bool ended = false;
  const int pipe = open(pipeName.c_str(), O_RDONLY | O_NONBLOCK);
  // What the pipe holds was taken too early; a card's buffer is as small.
  fcntl(pipe, F_SETPIPE_SZ, 8192);
  pollfd sound{pipe, POLLIN, 0};
  while (!ended && poll(&sound, 1, 20) <= 0) ended = waitpid(program, &status, WNOHANG) == program;
  if (!ended) {
    fcntl(pipe, F_SETFL, 0);
    Record(pipe, file);
    waitpid(program, &status, 0);
  }
  close(pipe);
  unlink(pipeName.c_str());
  return WIFEXITED(status) ? WEXITSTATUS(status) : 1;
}
