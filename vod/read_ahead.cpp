#include "vod/read_ahead.h"

#include <algorithm>
#include <utility>

#include "platform/thread.h"
#include "vod/cluster.h"

namespace vod {
namespace {

constexpr u64 kStretch = kGroupData;  // nothing is decrypted or hashed twice
constexpr u64 kAhead = 4;
constexpr int kThreads = 2;

}  // namespace

ReadAhead::ReadAhead(std::unique_ptr<ByteSource> source) : source_(std::move(source)) {}

ReadAhead::~ReadAhead() {
  {
    const std::scoped_lock lock(mutex_);
    stopping_ = true;
  }
  changed_.notify_all();
  for (std::thread& thread : threads_) thread.join();
}

void ReadAhead::Read(u64 offset, std::span<u8> out) {
  if (offset != runEnd_) runStart_ = runEnd_ = offset;
  while (!out.empty()) {
    Expect(offset);
    const u64 inStretch = offset % kStretch;
    const auto piece = out.first(std::min<u64>(out.size(), kStretch - inStretch));
    const std::shared_ptr<Stretch> stretch = Find(offset / kStretch);
    if (stretch) {
      std::copy_n(&stretch->bytes[inStretch], piece.size(), piece.begin());
    } else {
      source_->Read(offset, piece);
    }
    out = out.subspan(piece.size());
    offset += piece.size();
    runEnd_ = offset;
  }
}

// Drops what lies behind the reader and orders what lies ahead. A stretch that the reader is amid
// is no longer ordered: the rest of it is read faster than waited for.
void ReadAhead::Expect(u64 offset) {
  const u64 ahead = std::min((offset - runStart_) * 2 / kStretch, kAhead);
  if (ahead == 0) return;
  const u64 current = offset / kStretch, first = current + (offset % kStretch != 0 ? 1 : 0);
  // The last, odd one is left alone.
  const u64 end = std::min(first + ahead, source_->Size() / kStretch);
  bool ordered = false;
  {
    const std::scoped_lock lock(mutex_);
    std::erase_if(stretches_,
                  [&](const auto& s) { return s->index < current || s->index > current + kAhead; });
    for (u64 index = first; index < end; ++index) {
      if (std::ranges::any_of(stretches_, [index](const auto& s) { return s->index == index; }))
        continue;
      stretches_.push_back(std::make_shared<Stretch>(Stretch{index, {}}));
      ordered = true;
    }
  }
  if (!ordered) return;
  changed_.notify_all();
  while (threads_.size() < kThreads) threads_.emplace_back([this] { Work(); });
}

// Null when nobody ordered it, or nobody has begun with it or it failed: the caller then reads by
// itself, and gets the error where it belongs.
std::shared_ptr<ReadAhead::Stretch> ReadAhead::Find(u64 index) {
  std::unique_lock lock(mutex_);
  const auto found =
      std::ranges::find_if(stretches_, [index](const auto& s) { return s->index == index; });
  if (found == stretches_.end()) return nullptr;
  const std::shared_ptr<Stretch> stretch = *found;
  if (!stretch->claimed) {
    stretches_.erase(found);
    return nullptr;
  }
  changed_.wait(lock, [&] { return stretch->done; });
  return stretch->failed ? nullptr : stretch;
}

void ReadAhead::Work() {
  platform::NameCurrentThread("Disc read-ahead");
  std::unique_lock lock(mutex_);
  while (!stopping_) {
    const auto found = std::ranges::find_if(stretches_, [](const auto& s) { return !s->claimed; });
    if (found == stretches_.end()) {
      changed_.wait(lock);
      continue;
    }
    const std::shared_ptr<Stretch> stretch = *found;
    stretch->claimed = true;
    lock.unlock();
    bool failed = false;
    try {
      stretch->bytes.resize(kStretch);
      source_->Read(stretch->index * kStretch, stretch->bytes);
    } catch (...) {
      failed = true;
    }
    lock.lock();
    stretch->failed = failed;
    stretch->done = true;
    changed_.notify_all();
  }
}

}  // namespace vod
