/*
 * Takes the process from its first handler to its exit code. RuntimeMain first lets a process
 * started for a task of its own do that task and leave; otherwise it installs the handlers, then
 * prepares configuration, guest memory and renderer, and calls RunGame on the same thread. RunGame
 * returns when the guest's entry function does. A normal end and the caught exceptions all meet in
 * ShutDown, and the exit code must be set before that, because ShutDown may end the process
 * itself.
 */
#include "start/runtime_main.h"

#include <fmt/format.h>

#include <cstdlib>
#include <iostream>
#include <optional>
#include <stdexcept>
#include <string_view>

#include "audio/audio_backend.h"
#include "bridge/gx_gpu_thread.h"
#include "config/setting_writer.h"
#include "config/user_config.h"
#include "config/window_placement.h"
#include "cpu_context_scope.h"
#include "diagnostics/fatal_report.h"
#include "diagnostics/stack_profiler.h"
#include "diagnostics/transcript.h"
#include "embedded_image.h"
#include "guest_dispatch.h"
#include "ios/device_front_end.h"
#include "memory/flat_address_space.h"
#include "memory/game_addresses.h"
#include "network/network_devices.h"
#include "ochre.h"
#include "os/guest_fiber_manager.h"
#include "overlay/discord_presence.h"
#include "overlay/emulator_device.h"
#include "overlay/update_check.h"
#include "platform/dialogs.h"
#include "platform/environment.h"
#include "platform/own_program.h"
#include "platform/process_stops.h"
#include "platform/standard_streams.h"
#include "platform/thread.h"
#include "postmortem/broken_process.h"
#include "postmortem/crash_file.h"
#include "postmortem/guest_state_dump.h"
#include "postmortem/memory_fault_report.h"
#include "postmortem/native_faults.h"
#include "start/host_options.h"
#include "start/interrupt_watch.h"
#include "start/process_handlers.h"
#include "start/renderer_callbacks.h"
#include "start/renderer_start.h"
#include "start/system_bridge.h"

namespace {

// 1 MB below 0x81800000, the end of MEM1. The PowerPC stack grows downwards from here.
constexpr u32 kInitialGuestStack = 0x81700000;

// The switch is handed on as an environment variable. Any other argument throws, which
// RuntimeMain's last handler turns into an error report and exit code 1.
void ReadCommandLine(int argc, char** argv) {
  for (int i = 1; i < argc; ++i) {
    if (std::string_view(argv[i]) != "--skip-intro") {
      throw std::invalid_argument(
          "The game runtime only accepts --skip-intro; use Config.toml through the installed "
          "host.");
    }
    // The final 1 overwrites a value that the variable already has.
    setenv("OXBARROW_KELVANE_SKIP_INTRO", "1", 1);
  }
}

// Priority, name and mark apply to the calling thread, so this must run on the thread that later
// calls RunGame.
void BecomeGuestCpuThread() {
  const platform::ProcessorCounts processors = platform::CountProcessors();
  std::cerr << "[host-cpu] logical_processors=" << processors.logical
            << " physical_cores=" << processors.physical << std::endl;
  platform::SetCurrentThreadPriority(platform::ThreadPriority::AboveNormal);
  platform::NameCurrentThread("Kelvane game (guest CPU)");
  MarkGuestCpuThread();
}

// The devices of the I/O processor that need more than the console.
void AttachDevices() {
  AttachIosDevice(EmulatorDevice());
  AttachIosDevice(NetworkDevices());
}

void StartFrontEndServices() {
  UpdateCheck::Start();
  const RuntimeUserConfig& config = RuntimeConfigFile::Get();
  // Leaves out only Discord. The update check has already started, and a service added below this
  // line would depend on the Discord setting too.
  if (!config.discord_enabled.Value()) return;
  DiscordPresence::Initialize(config.client_id.Value(),
                              std::string(RuntimeProduct::Active().displayName));
}

// The context stays current after this returns or throws, so that reports find the registers.
void RunGame(std::optional<CpuContextScope>& contextScope) {
  // Looked up before a context exists: when this throws, contextScope is still empty.
  const TranslatedFunctionInfo* entry = ResolveCpuTargetInfo(kGame.entry);
  if (!entry) {
    throw std::runtime_error(
        fmt::format("No translated function registered at address 0x{:x}", kGame.entry));
  }
  InitializePersistentCpuContext();
  CpuContext* const context = GetPersistentCpuContext();
  // Register 1 is the stack pointer in the PowerPC calling convention, so it needs its value
  // before any guest code runs.
  context->gpr[1] = kInitialGuestStack;
  Fiber::GuestFiberManager::Initialize();
  contextScope.emplace(context);

  const std::string_view name = entry->name;
  // Stored before the call, because RuntimeMain's handler for access violations puts it in the
  // report. A function without a name is shown by its address, such as 0x80004000.
  g_lastEntryLabel = name.empty() ? fmt::format("0x{:x}", entry->guestAddress) : std::string(name);
  {
    // Lives only as long as the call and is also destroyed when the call throws, so the game no
    // longer counts as running when a handler reports.
    const RunningGame running;
    InvokeIndirectCpu(kGame.entry, context);
  }
  // Register 3 holds the return value in the PowerPC calling convention. It is printed in both
  // bases, so 16 appears as 0x10 (16).
  std::cerr << fmt::format("[runtime] {} => 0x{:x} ({})", g_lastEntryLabel, context->gpr[3],
                           context->gpr[3])
            << std::endl;
}

// Safe at any stage: nothing here minds that its subsystem never started.
void ShutDown() {
  // Callers set the exit code first: if the sound doesn't stop, the process ends below with
  // RuntimeExitCode(), and neither the later steps nor the caller's return are reached.
  Fiber::GuestFiberManager::Shutdown();
  // Placement and settings come before the sound step, which may be the last one that runs.
  WindowPlacementPersistence::Flush(true);
  RuntimeConfigFile::FinishWritingSettings();
  StackProfiler::Finish();  // it watches the renderer
  GxGpuThread::Shutdown();
  // SDL can't end while its sound hangs.
  if (!AudioBackend::Instance().Shutdown()) RuntimeCrash::EndProcessNow(RuntimeExitCode());
  ochre_shutdown();
  DiscordPresence::Shutdown();
  GuestFlat::LogFaultSummary();  // now, while the transcript still hears it
  ShutdownProcessTranscript();
}

// The popup texts are for the player, the crash texts for the files. The files are written before
// the popup opens, so they don't depend on how the player closes it.
int EndAfterError(std::string_view popupReason, std::string_view popupDetails,
                  std::string_view crashReason, std::string_view crashDetails) {
  RuntimeCrash::WriteCrashArtifacts(crashReason, crashDetails, nullptr);
  ShowRuntimeFatalPopup(popupReason, popupDetails);
  MarkFatalErrorReported();
  SetRuntimeExitCode(1);
  ShutDown();
  return 1;
}

// No report: there is nothing that we could mend.
int EndWithoutPicture(const std::string& reason) {
  const std::string caption(RuntimeProduct::Active().displayName);
  std::cerr << "[runtime] " << reason << std::endl;
  // With OXBARROW_AUTOMATED_PROBE switched on, the reason goes to standard error only and no box
  // opens.
  if (!platform::IsSwitchedOn("OXBARROW_AUTOMATED_PROBE")) platform::ShowErrorBox(caption, reason);
  MarkFatalErrorReported();
  SetRuntimeExitCode(1);
  ShutDown();
  return 1;
}

}  // namespace

int RuntimeMain(int argc, char** argv) {
  platform::WatchForStops();
  platform::RepairStandardStreams();
  // A process with a task of its own must leave here, before it opens a transcript or starts a
  // game.
  if (const platform::OwnTask task = platform::ReadOwnTask(argc, argv); !task.name.empty()) {
    // The test is for an answer, not for its value: an answer of 0 also returns here. Without one,
    // the task goes to BrokenProcess.
    if (const std::optional<int> answer = platform::ServeBox(task)) return *answer;
    return BrokenProcess::Finish(task) ? 0 : 1;
  }
  platform::AllowOwnProgram();
  InstallNativeFaultReports();
  InitializeProcessTranscript(argc, argv);
  BrokenProcess::Prepare();
  InstallProcessHandlers();
  StartInterruptWatch();

  // Must stay outside the try block. Locals of the block are destroyed before a handler runs, and
  // the handlers still report the registers.
  std::optional<CpuContextScope> contextScope;
  try {
    ReadCommandLine(argc, argv);
    RuntimeConfigFile::LogLoadedConfig();
    BecomeGuestCpuThread();
    KelvaneHostOptions::ApplyAtStartup();
    StartFrontEndServices();
    AttachDevices();
    SystemBridge::Initialize();
    TranslatedFunctionRegistry::Finalize();
    StartRenderer();
    RunGame(contextScope);
    SetRuntimeExitCode(0);
    ShutDown();
    return 0;
  } catch (const NoPicture& reason) {
    // This handler must come before the one for std::exception. NoPicture is a std::runtime_error,
    // so it would otherwise end in a crash report.
    return EndWithoutPicture(reason.what());
  } catch (const Memory::AccessViolation& violation) {
    RuntimeCrash::ClaimFatalReport();
    std::cerr << "Runtime error: " << violation.what() << std::endl;
    DumpAccessViolationReport(violation, g_lastEntryLabel);
    // One text for both popup and crash file, such as "addr=0x81800000 len=0x4 reason=...". It is
    // a named string because EndAfterError takes only views of it.
    const std::string details = fmt::format("addr=0x{:X} len=0x{:X} reason={}", violation.address,
                                            violation.length, violation.reason);
    return EndAfterError("a guest memory access was out of bounds", details, "access_violation",
                         details);
  } catch (const std::exception& error) {
    // Also reached early, for example when ReadCommandLine throws, so code here can't count on
    // guest memory or a game context being there.
    RuntimeCrash::ClaimFatalReport();
    std::cerr << "Runtime error: " << error.what() << std::endl;
    SystemBridge::DumpCpuState(SystemBridge::ContextToReport());
    return EndAfterError("a runtime exception occurred", error.what(), "exception", "");
  }
}
