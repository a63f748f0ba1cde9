#include "diagnostics/transcript.h"

#include <atomic>
#include <chrono>
#include <cstdio>
#include <fstream>
#include <iostream>
#include <mutex>
#include <string>
#include <thread>

#include "diagnostics/build_version.h"
#include "diagnostics/fatal_report.h"
#include "diagnostics/line_buffered_stderr.h"
#include "platform/process.h"
#include "platform/standard_streams.h"
#include "platform/thread.h"

namespace {

// One standard descriptor led through a pipe.
struct Stream {
  const int descriptor;
  int console = -1;  // what the descriptor meant before
  platform::Pipe pipe;
  std::thread pump;
  std::atomic<bool> pumping{false};
};

struct ProcessTranscriptState {
  std::atomic<bool> started{false};
  std::atomic<bool> active{false};  // the pipes stand in place of the console
  std::atomic<bool> ending{false};  // whoever sets it puts the console back
  std::mutex mutex;                 // orders what is written to the file
  std::ofstream file;               // under mutex
  platform::Pipe stop;              // its write end closes when the pumps shall finish
  Stream out{platform::kStandardOutput};
  Stream err{platform::kStandardError};
};

// Never destroyed: the pumps may outlive main when the process ends without a shutdown.
ProcessTranscriptState& State() {
  static auto& state = *new ProcessTranscriptState;
  return state;
}

void WriteToFile(ProcessTranscriptState& state, const char* text, size_t size) {
  const std::lock_guard lock(state.mutex);
  state.file.write(text, static_cast<std::streamsize>(size));
  state.file.flush();  // whole at the moment of a crash
}

void WriteToFile(ProcessTranscriptState& state, const std::string& text) {
  WriteToFile(state, text.data(), text.size());
}

void Pump(ProcessTranscriptState& state, Stream& stream) {
  char bytes[4096];
  while (platform::WaitForInput(stream.pipe.readEnd, state.stop.readEnd)) {
    const s64 count = platform::ReadDescriptor(stream.pipe.readEnd, bytes, sizeof bytes);
    if (count < 1) break;
    const auto size = static_cast<size_t>(count);
    // A console that is gone doesn't stop the file.
    if (stream.console != -1) platform::WriteDescriptor(stream.console, bytes, size);
    WriteToFile(state, bytes, size);
  }
  stream.pumping = false;
}

bool LeadIntoPipe(Stream& stream) {
  stream.console = platform::DuplicateDescriptor(stream.descriptor);
  stream.pipe = platform::OpenPipe();
  return stream.pipe.writeEnd != -1 &&
         platform::ReplaceDescriptor(stream.pipe.writeEnd, stream.descriptor);
}

// From here on the process's output goes to the console again.
void PutConsoleBack(Stream& stream) {
  if (stream.console != -1) platform::ReplaceDescriptor(stream.console, stream.descriptor);
  platform::CloseDescriptor(stream.pipe.writeEnd);
}

void StartPump(ProcessTranscriptState& state, Stream& stream, const char* name) {
  stream.pumping = true;
  stream.pump = std::thread([&state, &stream, name] {
    platform::NameCurrentThread(name);
    Pump(state, stream);
  });
}

std::string Header(int argc, char** argv) {
  std::string text = "[runtime] Oxbarrow " + BuildVersionText() +
                     "\n[runtime] process transcript started\n[runtime] pid=" +
                     std::to_string(platform::ProcessId()) + "\n[runtime] argv=";
  for (int i = 0; i < argc; ++i) {
    if (i != 0) text += ' ';
    text += argv[i];
  }
  return text + "\n";
}

void Abandon(ProcessTranscriptState& state) {
  for (Stream* stream : {&state.out, &state.err}) {
    PutConsoleBack(*stream);
    platform::CloseDescriptor(stream->pipe.readEnd);
    platform::CloseDescriptor(stream->console);
  }
  platform::CloseDescriptor(state.stop.readEnd);
  platform::CloseDescriptor(state.stop.writeEnd);
  state.file.close();
}

}  // namespace

void InitializeProcessTranscript(int argc, char** argv) {
  ProcessTranscriptState& state = State();
  if (state.started.exchange(true)) return;
  state.file.open(RuntimeCrash::RunLogDirectory() / "console.log",
                  std::ios::binary | std::ios::trunc);
  if (!state.file) return;
  WriteToFile(state, Header(argc, argv));

  std::fflush(stdout);
  std::fflush(stderr);
  // Whole lines, or the two streams get into each other's; reports flush before the process ends.
  std::setvbuf(stdout, nullptr, _IOLBF, BUFSIZ);
  std::setvbuf(stderr, nullptr, _IONBF, 0);
  state.stop = platform::OpenPipe();
  if (state.stop.readEnd == -1 || !LeadIntoPipe(state.out) || !LeadIntoPipe(state.err)) {
    Abandon(state);
    return;
  }
  StartPump(state, state.out, "Transcript out");
  StartPump(state, state.err, "Transcript err");
  InstallLineBufferedStderr();
  state.active = true;
}

void ShutdownProcessTranscript() {
  ProcessTranscriptState& state = State();
  if (!state.active || state.ending.exchange(true)) return;
  std::cout.flush();
  std::cerr.flush();
  std::fflush(stdout);
  std::fflush(stderr);
  PutConsoleBack(state.out);
  PutConsoleBack(state.err);
  platform::CloseDescriptor(state.stop.writeEnd);
  for (Stream* stream : {&state.out, &state.err}) {
    stream->pump.join();
    platform::CloseDescriptor(stream->pipe.readEnd);
    platform::CloseDescriptor(stream->console);
  }
  platform::CloseDescriptor(state.stop.readEnd);
  WriteToFile(state, "\n[runtime] process transcript ended\n");
  state.file.close();
  state.active = false;
}

void DrainProcessTranscript() noexcept {
  ProcessTranscriptState& state = State();
  if (!state.active) return;
  if (!state.ending.exchange(true)) {
    PutConsoleBack(state.out);
    PutConsoleBack(state.err);
    platform::CloseDescriptor(state.stop.writeEnd);
  }
  // Not a join: a console that accepts nothing would keep the process alive for ever.
  const auto patience = std::chrono::steady_clock::now() + std::chrono::seconds(1);
  while ((state.out.pumping || state.err.pumping) && std::chrono::steady_clock::now() < patience) {
    std::this_thread::sleep_for(std::chrono::milliseconds(1));
  }
}
