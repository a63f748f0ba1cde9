#include "platform/host_stack.h"

#include <backtrace.h>
#include <cxxabi.h>
#include <dlfcn.h>
#include <execinfo.h>

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <fstream>

namespace platform {
namespace {

void IgnoreError(void*, const char*, int) {}

// Reads the program's debug information on first use and keeps it for the life of the process.
backtrace_state* DebugInformation() {
  static backtrace_state* const state = backtrace_create_state(nullptr, 1, IgnoreError, nullptr);
  return state;
}

std::string Demangle(const char* name) {
  int status = 0;
  char* text = abi::__cxa_demangle(name, nullptr, nullptr, &status);
  if (status != 0 || !text) return name;
  std::string result = text;
  std::free(text);
  return result;
}

void AddSymbol(void* frame, uintptr_t address, const char* name, uintptr_t start, uintptr_t) {
  if (!name) return;
  auto& out = *static_cast<HostFrame*>(frame);
  out.symbol = Demangle(name);
  out.symbolOffset = address - start;
}

int AddLine(void* frame, uintptr_t, const char* file, int line, const char*) {
  if (!file) return 0;
  auto& out = *static_cast<HostFrame*>(frame);
  out.file = file;
  out.line = line;
  return 1;  // the innermost inlined call is the place itself
}

}  // namespace

std::string FunctionName(u64 address) {
  Dl_info module{};
  if (dladdr(reinterpret_cast<void*>(address), &module) != 0 && module.dli_sname) {
    return Demangle(module.dli_sname);
  }
  HostFrame frame;
  frame.address = address;
  if (backtrace_state* state = DebugInformation()) {
    backtrace_syminfo(state, address, AddSymbol, IgnoreError, &frame);
  }
  return frame.symbol;
}

HostFrame DescribeHostAddress(u64 address) {
  HostFrame frame;
  frame.address = address;
  Dl_info module{};
  if (dladdr(reinterpret_cast<void*>(address), &module) != 0 && module.dli_fname) {
    frame.module = module.dli_fname;
    frame.moduleOffset = frame.address - reinterpret_cast<u64>(module.dli_fbase);
    if (module.dli_sname) {
      frame.symbol = Demangle(module.dli_sname);
      frame.symbolOffset = frame.address - reinterpret_cast<u64>(module.dli_saddr);
    }
  }
  if (backtrace_state* state = DebugInformation()) {
    // A return address may already belong to the next line or function.
    const uintptr_t call = frame.address - 1;
    if (frame.symbol.empty()) {
      backtrace_syminfo(state, call, AddSymbol, IgnoreError, &frame);
      if (!frame.symbol.empty()) ++frame.symbolOffset;
    }
    backtrace_pcinfo(state, call, AddLine, IgnoreError, &frame);
  }
  return frame;
}

[[gnu::noinline]] std::vector<HostFrame> CaptureHostStack(int maxFrames, int skip) noexcept try {
  const int dropped = skip + 1;
  std::vector<void*> addresses(static_cast<size_t>(maxFrames + dropped));
  const int count = backtrace(addresses.data(), static_cast<int>(addresses.size()));
  std::vector<HostFrame> frames;
  for (int i = dropped; i < count; ++i) {
    frames.push_back(DescribeHostAddress(reinterpret_cast<u64>(addresses[i])));
  }
  return frames;
} catch (...) {
  return {};
}

namespace {

struct Mapping {
  u64 start, end, offset;
  std::string file;
};

// The mapped files of a process.
std::vector<Mapping> MappingsOf(const std::string& process) {
  std::vector<Mapping> mappings;
  std::ifstream lines("/proc/" + process + "/maps");
  for (std::string line; std::getline(lines, line);) {
    Mapping mapping{};
    int path = 0;
    if (std::sscanf(line.c_str(), "%lx-%lx %*s %lx %*s %*s %n", &mapping.start, &mapping.end,
                    &mapping.offset, &path) < 3 ||
        path == 0 || line[static_cast<size_t>(path)] != '/') {
      continue;
    }
    mapping.file = line.substr(static_cast<size_t>(path));
    mappings.push_back(std::move(mapping));
  }
  return mappings;
}

}  // namespace

std::vector<HostFrame> DescribeStackOf(int process, void* const* addresses, int count) {
  const std::vector<Mapping> theirs = MappingsOf(std::to_string(process));
  const std::vector<Mapping> ours = MappingsOf("self");
  std::vector<HostFrame> frames;
  for (int i = 0; i < count; ++i) {
    const auto address = reinterpret_cast<u64>(addresses[i]);
    HostFrame frame;
    frame.address = address;
    for (const Mapping& their : theirs) {
      if (address < their.start || address >= their.end) continue;
      frame.module = their.file;
      frame.moduleOffset = address - their.start + their.offset;
      for (const Mapping& own : ours) {
        if (own.file != their.file || own.offset != their.offset) continue;
        frame = DescribeHostAddress(address - their.start + own.start);
        break;
      }
      break;
    }
    frames.push_back(std::move(frame));
  }
  return frames;
}

void PrepareHostStackCapture() {
  void* address = nullptr;
  backtrace(&address, 1);  // loads the unwinder
}

}  // namespace platform
