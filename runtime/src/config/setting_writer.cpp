#include "config/setting_writer.h"

#include <algorithm>
#include <condition_variable>
#include <mutex>
#include <system_error>
#include <thread>
#include <utility>
#include <vector>

#include "config/config_file.h"
#include "platform/thread.h"

namespace {

using RuntimeConfigFile::SettingChange;

// The last value of each key counts.
void Put(SettingChange change, std::vector<SettingChange>& changes) {
  const auto old = std::ranges::find_if(changes, [&change](const SettingChange& other) {
    return other.section == change.section && other.key == change.key;
  });
  if (old == changes.end()) {
    changes.push_back(std::move(change));
  } else {
    old->value = std::move(change.value);
  }
}

class SettingWriter {
 public:
  void Add(SettingChange change) {
    const std::lock_guard lock(mutex_);
    waiting_.push_back(std::move(change));
    if (!started_) Start();
    changed_.notify_all();
  }

  void Finish() {
    std::unique_lock lock(mutex_);
    changed_.wait(lock, [this] { return waiting_.empty() && !writing_; });
  }

 private:
  void Start() {
    try {
      // Never joined: it waits for the next change until the process ends.
      std::thread([this] { Work(); }).detach();
      started_ = true;
    } catch (const std::system_error&) {
      RuntimeConfigFile::WriteSettings(std::exchange(waiting_, {}));
    }
  }

  void Work() {
    platform::NameCurrentThread("Settings writer");
    std::vector<SettingChange> changes;
    std::unique_lock lock(mutex_);
    for (;;) {
      changed_.wait(lock, [this] { return !waiting_.empty(); });
      for (SettingChange& change : std::exchange(waiting_, {})) Put(std::move(change), changes);
      writing_ = true;
      lock.unlock();
      const bool written = RuntimeConfigFile::WriteSettings(changes);
      // Else they are tried again with the next one: the disc may have room by then.
      if (written || RuntimeConfigFile::ObstacleToSaving().empty()) changes.clear();
      lock.lock();
      writing_ = false;
      changed_.notify_all();
    }
  }

  std::mutex mutex_;
  std::condition_variable changed_;
  std::vector<SettingChange> waiting_;  // these three under mutex_
  bool writing_ = false;
  bool started_ = false;
};

SettingWriter& Writer() {
  // Never destroyed: its thread uses it until the process is gone.
  static auto& writer = *new SettingWriter;
  return writer;
}

}  // namespace

void RuntimeConfigFile::WriteSettingSoon(std::string_view section, std::string_view key,
                                         std::string value) {
  Writer().Add({std::string(section), std::string(key), std::move(value)});
}

void RuntimeConfigFile::FinishWritingSettings() { Writer().Finish(); }
