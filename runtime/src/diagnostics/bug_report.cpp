/*
 * Writes a problem report on a detached thread, so the caller goes on at once. Create claims the
 * busy flag, fixes the report's name and folder and hands a Report to Work, which runs Write.
 * Write gathers the files through Collect, adds two texts that depend on that result, and lets
 * Pack zip the finished folder. A step that must not fail throws Incomplete, whose text Work turns
 * into the status. The thread and its callers share nothing but State(): two atomic flags and a
 * status text under a mutex.
 */
#include "diagnostics/bug_report.h"

#include <fmt/chrono.h>

#include <algorithm>
#include <array>
#include <atomic>
#include <cstring>
#include <iostream>
#include <mutex>
#include <optional>
#include <thread>

#include "config/config_places.h"
#include "config/disc_places.h"
#include "config/user_config.h"
#include "diagnostics/fatal_report.h"
#include "diagnostics/png_file.h"
#include "diagnostics/zip_writer.h"
#include "embedded_image.h"
#include "platform/atomic_file.h"
#include "platform/file_manager.h"
#include "platform/language.h"
#include "platform/precise_sleep.h"
#include "platform/system_information.h"
#include "platform/thread.h"

namespace fs = std::filesystem;

namespace BugReport {
namespace {

using RuntimeConfigFile::PathToUtf8;

// Create sets busy and Work clears it as its last act, so one report at most owns the other
// fields. savedLast becomes true after Write has returned without throwing.
struct ReportState {
  std::atomic<bool> busy{false};
  std::atomic<bool> savedLast{false};
  std::mutex mutex;
  std::string status;  // under mutex
};
// Never destroyed: nobody waits for a report when the program ends.
ReportState& State() {
  static ReportState& state = *new ReportState;
  return state;
}

void SetStatus(std::string status) {
  const std::lock_guard lock(State().mutex);
  State().status = std::move(status);
}

fs::path Root() { return RuntimeConfigFile::ApplicationDataDirectory() / "Reports"; }

// The end of a report that doesn't hold all there is. The text is for the player.
struct Incomplete {
  std::string status;
};

// Ends the report from whatever depth it is called, since Work is where Incomplete gets caught. A
// success code passes through without effect.
void Check(std::error_code error, const fs::path& path) {
  if (error) {
    throw Incomplete{fmt::format("Could not create {}: {}", PathToUtf8(path), error.message())};
  }
}

// Keys stay with the player, wherever he keeps them.
bool IsSecret(const fs::path& file) {
  std::error_code error;
  const fs::path key =
      RuntimeConfigFile::ResolveRelativeToConfig(RuntimeConfigFile::Get().common_key.Value());
  // Compares the files themselves, not the spelling of their paths, so a key reached through a
  // link or a relative path is recognized too. A key file that doesn't exist gives an error and
  // counts as no match.
  if (!key.empty() && fs::equivalent(file, key, error)) return true;
  const fs::path own = RuntimeConfigFile::ApplicationDataDirectory() / "console_keys.bin";
  return fs::equivalent(file, own, error);
}

// False: there is nothing to copy.
bool CopyInto(const fs::path& source, const fs::path& folder) {
  std::error_code error;
  if (!fs::is_regular_file(source, error) || IsSecret(source)) return false;
  std::string contents;
  // A source that is missing, unreadable or empty is merely left out of the report, while a copy
  // that can't be written ends it.
  if (platform::ReadWholeFile(source, contents) || contents.empty()) return false;
  const fs::path copy = folder / source.filename();
  Check(platform::ReplaceFile(copy, contents), copy);
  return true;
}

// Gives the full list before anything is copied. A folder that is missing or can't be opened
// yields an empty list, and an error on the way keeps what was found so far. Subfolders are listed
// too if accepts lets them through; CopyInto drops them.
template <typename Accepts>
std::vector<fs::path> FilesIn(const fs::path& folder, Accepts accepts) {
  std::vector<fs::path> files;
  std::error_code error;
  for (fs::directory_iterator entry(folder, error), end; !error && entry != end;
       entry.increment(error)) {
    if (accepts(entry->path())) files.push_back(entry->path());
  }
  return files;
}

// ---- The picture

// Of a file with three bytes a pixel, the last row first.
std::string PngFromBitmap(std::string_view file) {
  // The 14 bytes of the BMP file header and the 40 of the plain info header; pixels must follow
  // directly.
  constexpr size_t kHeader = 54;
  const auto number = [&](size_t offset) {
    u32 value;
    // Copied because the offsets aren't multiples of four in memory. The bytes are taken in the
    // machine's order, which must be little-endian as in the file.
    std::memcpy(&value, file.data() + offset, sizeof value);
    return value;
  };
  // The length test has to come before any call of number, which doesn't check its offset.
  if (file.size() < kHeader || !file.starts_with("BM")) return {};
  const u32 width = number(18), height = number(22);
  // Rows are padded to a multiple of four bytes: a width of 5 needs 15 bytes and takes (15 + 3) /
  // 4 * 4 = 16.
  const u64 row = (u64{width} * 3 + 3) / 4 * 4;
  // The bit depth has two bytes, so the mask cuts off the half of the next field that number reads
  // along. A picture stored top row first has a negative height; -1080 reads as 4294966216 and
  // doesn't fit the file's size.
  if (number(10) != kHeader || (number(28) & 0xFFFF) != 24 ||
      row * height + kHeader != file.size()) {
    return {};
  }
  std::vector<u8> pixels(u64{width} * height * 3);
  auto to = pixels.begin();
  // Runs from height - 1 down to 0, so the top row, stored last, comes first in pixels. Testing
  // before the decrement keeps the unsigned counter from going on below zero.
  for (u32 y = height; y-- > 0;) {
    const char* from = file.data() + kHeader + y * row;
    for (u32 x = 0; x < width; ++x, from += 3, to += 3) {
      // BMP stores blue, green, red; the encoder gets red, green, blue. The padding is never
      // copied, as each row starts anew from y * row.
      std::reverse_copy(from, from + 3, to);
    }
  }
  return EncodePng(pixels, width, height, 3);
}

// False: no picture came, say because the window isn't drawn.
bool SaveScreenshot(const fs::path& folder, void (*captureFrame)(const char* path)) {
  // In nanoseconds: wait up to four seconds and look every 60 milliseconds.
  constexpr s64 kPatience = 4'000'000'000, kPoll = 60'000'000;
  const fs::path bitmap = folder / "screenshot.bmp", png = folder / "screenshot.png";
  std::error_code error;
  // The loop below looks only for the file's existence, so a bitmap already there would pass for
  // the new picture.
  fs::remove(bitmap, error);
  // captureFrame must be set. The path's text lives only until this call returns, so a renderer
  // that works later needs its own copy.
  captureFrame(PathToUtf8(bitmap).c_str());
  const s64 giveUp = platform::SteadyNanos() + kPatience;
  while (!fs::exists(bitmap, error)) {
    if (platform::SteadyNanos() >= giveUp) {
      // A known obstacle, such as a full disk, ends the report with that reason. Without one the
      // report goes on and merely lacks the picture.
      Check(ObstacleForPicture(bitmap), bitmap);
      return false;
    }
    platform::SleepUntil(platform::SteadyNanos() + kPoll);
  }
  std::string contents;
  Check(platform::ReadWholeFile(bitmap, contents), bitmap);
  const std::string picture = PngFromBitmap(contents);
  if (picture.empty()) return true;  // the bitmap serves as well
  Check(platform::ReplaceFile(png, picture), png);
  // Removed only once the PNG is written, so one of the two pictures remains if that fails.
  fs::remove(bitmap, error);
  return true;
}

// ---- The texts

struct Collected {
  bool screenshot = false, transcript = false, config = false;
  size_t crashFiles = 0, saveFiles = 0;
};

// Owns all its texts, because Work uses them after Create has returned. The name serves three
// times: for the folder, for the archive beside it and for the top folder inside the archive.
struct Report {
  std::string trigger;
  Sources sources;
  std::string time;
  std::string name;
  fs::path folder;
};

const char* YesOrNo(bool value) { return value ? "yes" : "no"; }

std::string OrUnknown(const std::string& text) { return text.empty() ? "unknown" : text; }

std::string DescribeMemory() {
  // 17179869184 bytes, for example, come out as 16.0 GiB.
  constexpr f64 kGiB = 1 << 30;
  return fmt::format("{:.1f} GiB total, {:.1f} GiB free",
                     static_cast<f64>(platform::MemoryBytes()) / kGiB,
                     static_cast<f64>(platform::AvailableMemoryBytes()) / kGiB);
}

std::string DescribeSystem(const Report& report, const Collected& collected) {
  const RuntimeUserConfig& settings = RuntimeConfigFile::Get();
  std::string text;
  // Appends one formatted line with its line end to text. The format is a fmt::format_string, so
  // it has to be a compile-time constant that fits the values.
  const auto add = [&]<typename... Values>(fmt::format_string<Values...> line, Values&&... values) {
    fmt::format_to(std::back_inserter(text), line, std::forward<Values>(values)...);
    text += "\r\n";
  };
  const Sources& sources = report.sources;
  add("{} {} (created by {})", RuntimeProduct::Active().displayName, sources.version,
      sources.author);
  add("report trigger: {}", report.trigger);
  add("report time: {}", report.time);
  if (const auto folder = RuntimeConfigFile::ExecutableDirectory()) {
    add("executable directory: {}", PathToUtf8(*folder));
  }
  add("run log directory: {}", PathToUtf8(RuntimeCrash::RunLogDirectory()));
  add("os: {}", platform::SystemName());
  add("ui language: {}", OrUnknown(platform::UserLocale()));
  add("cpu: {}", platform::ProcessorName());
  add("memory: {}", DescribeMemory());
  add("gpu: {}", sources.gpu.empty() ? "none reported" : sources.gpu);
  add("primary display: {}", OrUnknown(sources.display));
  add("graphics api: {}", settings.graphics_api.Configured());
  add("display mode: {}", settings.display_mode.Configured());
  add("keyboard/mouse mode: {}", RuntimeConfigFile::KelvaneKeyboardMouseMode() ? "on" : "off");
  add("disc image: {}", PathToUtf8(RuntimeConfigFile::ResolvedKelvaneIsoPath()));
  add("screenshot: {}, transcript: {}, crash files: {}, config: {}, save files: {}",
      YesOrNo(collected.screenshot), YesOrNo(collected.transcript), collected.crashFiles,
      YesOrNo(collected.config), collected.saveFiles);
  return text;
}

// The list of contents is fixed text and doesn't depend on what was collected. Whoever makes
// Collect copy something else must change it here too, as players rely on it when they decide to
// send the archive.
std::string Instructions(const Report& report) {
  const std::string_view product = RuntimeProduct::Active().displayName;
  const std::string where =
      report.sources.forum.empty()
          ? "1. Write to whoever gave you this program."
          : "1. Open a new post in the Bug reports category at " + report.sources.forum;
  return fmt::format(
      "{0} version {1} - report {2}\r\n"
      "Thank you for testing {0}!\r\n"
      "\r\n"
      "{3}\r\n"
      "2. Attach the .zip that sits next to this folder (drag it into the text box).\r\n"
      "3. Tell us WHERE you were in the game (planet, room, what you were doing) and what went "
      "wrong.\r\n"
      "   The area name is the most useful detail: with it the problem can be reproduced "
      "directly.\r\n"
      "\r\n"
      "The zip contains only: a screenshot, this run's console.log, crash_*.txt if the game "
      "crashed,\r\n"
      "your Config.toml (settings and key bindings), system.txt (Linux version, CPU, RAM, GPU) "
      "and\r\n"
      "save/ with your Durnak Kelvane 3 save (save.bin, banner.bin) so the reported spot can be "
      "loaded.\r\n"
      "No game data and no personal files are included; feel free to open the files first.\r\n",
      product, report.sources.version, report.name, where);
}

// ---- The whole

Collected Collect(const Report& report) {
  Collected collected;
  collected.screenshot = SaveScreenshot(report.folder, report.sources.captureFrame);
  const fs::path& logs = RuntimeCrash::RunLogDirectory();
  collected.transcript = CopyInto(logs / "console.log", report.folder);
  const auto isCrashFile = [](const fs::path& file) {
    return file.filename().string().starts_with("crash_") && file.extension() == ".txt";
  };
  for (const fs::path& file : FilesIn(logs, isCrashFile)) {
    // CopyInto's answer adds 1 or 0, so the count holds copied files, not found ones.
    collected.crashFiles += CopyInto(file, report.folder);
  }
  collected.config = CopyInto(RuntimeConfigFile::ResolveConfigPath(), report.folder);
  const fs::path saves = report.folder / "save";
  std::error_code error;
  for (const fs::path& file :
       FilesIn(report.sources.saveFolder, [](const fs::path&) { return true; })) {
    // Made when the first entry turns up; on later rounds the folder exists and the call changes
    // nothing.
    fs::create_directory(saves, error);
    collected.saveFiles += CopyInto(file, saves);
  }
  // Entries may all have been skipped, which would leave an empty folder in the report.
  if (collected.saveFiles == 0) fs::remove(saves, error);
  return collected;
}

// The archive lies beside the folder it packs, so the walk doesn't meet the half-written zip. The
// first read or directory error is returned without finishing the archive.
std::error_code Pack(const Report& report, const fs::path& archive) {
  ZipWriter zip(archive);
  std::error_code error;
  for (fs::recursive_directory_iterator entry(report.folder, error), end; !error && entry != end;
       entry.increment(error)) {
    if (!entry->is_regular_file(error)) continue;
    std::string contents;
    error = platform::ReadWholeFile(entry->path(), contents);
    if (error) return error;
    // Names start with the report's name, as in name/save/save.bin, so unpacking gives one folder.
    zip.Add(report.name + "/" + PathToUtf8(fs::relative(entry->path(), report.folder)), contents);
  }
  return error ? error : zip.Finish();
}

void Write(const Report& report) {
  std::error_code error;
  fs::create_directories(report.folder, error);
  Check(error, report.folder);
  const Collected collected = Collect(report);
  // Made after Collect, since system.txt tells what was copied, and before Pack, so that both
  // texts get into the archive.
  const std::pair<const char*, std::string> texts[] = {
      {"system.txt", DescribeSystem(report, collected)},
      {"HOW_TO_REPORT.txt", Instructions(report)}};
  for (const auto& [name, text] : texts) {
    const fs::path file = report.folder / name;
    Check(platform::ReplaceFile(file, text), file);
  }

  // Appends instead of replacing the extension: a folder ending in _v1.2 gives _v1.2.zip, where
  // replace_extension would take .2 for the extension and cut it off.
  const fs::path archive = fs::path(report.folder) += ".zip";
  const std::string path = PathToUtf8(archive);
  error = Pack(report, archive);
  // The folder stays and can still be sent by hand, but the report doesn't count as saved.
  if (error) throw Incomplete{"Report folder written, zip failed: " + path};
  std::cerr << fmt::format(
                   "[runtime] [bug-report] trigger={} zip={} screenshot={:d} transcript={:d} "
                   "crash_files={} save_files={}",
                   report.trigger, path, collected.screenshot, collected.transcript,
                   collected.crashFiles, collected.saveFiles)
            << std::endl;
  SetStatus("Report saved: " + path);
  platform::ShowInFileManager(archive);
}

void Work(Report report) {
  platform::NameCurrentThread("Bug report");
  // Until this runs, SavedLast still answers for the previous report, so ask it once IsWriting is
  // false.
  State().savedLast = false;
  try {
    Write(report);
    State().savedLast = true;
  } catch (const Incomplete& incomplete) {
    SetStatus(incomplete.status);
  } catch (const std::exception& error) {
    SetStatus(fmt::format("Could not create {}: {}", PathToUtf8(report.folder), error.what()));
  }
  // Comes last, so whoever sees IsWriting turn false finds the final status and savedLast.
  State().busy = false;
}

}  // namespace

void Create(std::string_view trigger, Sources sources) {
  // Test and claim are one step: of two threads calling at once, one gets false and goes on, the
  // other returns.
  if (State().busy.exchange(true)) return;
  SetStatus("Writing report...");
  // The trigger is copied because the viewed text may be gone when the thread reads it.
  Report report{std::string(trigger), std::move(sources)};
  report.time = fmt::format("{:%Y%m%d_%H%M%S}", fmt::localtime(std::time(nullptr)));
  report.name = fmt::format("report_{}_v{}", report.time, report.sources.version);
  report.folder = Root() / report.name;
  std::thread(Work, std::move(report)).detach();
}

bool IsWriting() { return State().busy; }
bool SavedLast() { return State().savedLast; }

std::string Status() {
  const std::lock_guard lock(State().mutex);
  return State().status;
}

std::string Directory() { return PathToUtf8(Root()); }

std::error_code ObstacleForPicture(const fs::path& file) {
  // 32 MiB, enough for an uncompressed picture of 3840 x 2160 at three bytes a pixel, about 24.9
  // million bytes.
  constexpr u64 kLargePicture = 32 << 20;
  std::error_code error;
  const fs::space_info space = fs::space(file.parent_path(), error);
  // A failed query returns its own error, for instance for a missing folder; with enough room the
  // code is empty and means success.
  if (error || space.available >= kLargePicture) return error;
  return std::make_error_code(std::errc::no_space_on_device);
}

}  // namespace BugReport
