/*
 * Turns native stack frames into text, one line each. Both Format functions obtain frames from the
 * platform layer and pass them to StackText, which numbers them and lets FrameLine add the module,
 * source position and guest address where known. DumpHostStackTrace builds the whole text first
 * and then writes it in one piece.
 */
#include "postmortem/host_trace.h"

#include <fmt/format.h>

#include <atomic>
#include <cstdio>

#include "platform/host_stack.h"
#include "translated_function_registry.h"

namespace {

constexpr int kMaxFrames = 64;

std::string FrameLine(int index, const platform::HostFrame& frame) {
  std::string symbol = frame.symbol;
  u64 offset = frame.symbolOffset;
  u32 guestAddress = 0;
  if (const auto function = FindTranslatedFunctionByHostAddress(frame.address)) {
    // Offsets count from the function's own start, which may be nearer than the symbol.
    const u64 start = reinterpret_cast<u64>(function->hostEntry);
    // The guest address belongs to the line if the function starts no farther back than the
    // symbol. With a symbol offset of 0x500 and a start 0x40 before the address it is shown; with
    // a symbol offset of 0x20 it isn't, as the symbol is nearer.
    if (symbol.empty() || frame.address - start <= offset) {
      guestAddress = function->guestAddress;
      if (symbol.empty()) {
        symbol = function->name;
        offset = frame.address - start;
      }
    }
  }
  std::string line = fmt::format("  [{:02}] {}!{} + 0x{:X} (0x{:X}", index,
                                 frame.module.empty() ? "?" : frame.module,
                                 symbol.empty() ? "?" : symbol, offset, frame.address);
  if (!frame.module.empty()) line += fmt::format(", module+0x{:X}", frame.moduleOffset);
  if (guestAddress != 0) line += fmt::format(", PPC:0x{:08X}", guestAddress);
  if (!frame.file.empty()) line += fmt::format(", {}:{}", frame.file, frame.line);
  return line + ")\n";
}

std::string StackText(const std::vector<platform::HostFrame>& frames) {
  if (frames.empty()) return "[runtime] host stack trace unavailable (no frames captured)\n";
  std::string text = "[runtime] host stack trace (most recent call first):\n";
  int index = 0;
  for (const platform::HostFrame& frame : frames) text += FrameLine(index++, frame);
  return text;
}

}  // namespace

std::string FormatHostStackTrace() {
  std::vector<platform::HostFrame> frames = platform::StackOfCurrentException();
  // Without an exception stack, the one of the calling thread is captured instead.
  if (frames.empty()) frames = platform::CaptureHostStack(kMaxFrames, 1);
  return StackText(frames);
}

std::string FormatHostStackTraceOf(int process, void* const* addresses, int count) {
  return StackText(platform::DescribeStackOf(process, addresses, count));
}

void DumpHostStackTrace() {
  static std::atomic<bool> s_inProgress{false};
  // A second call during the dump, even from the same thread, returns instead of waiting.
  if (s_inProgress.exchange(true)) return;
  const std::string text = FormatHostStackTrace();
  std::fwrite(text.data(), 1, text.size(), stderr);
  std::fflush(stderr);
  s_inProgress = false;
}
