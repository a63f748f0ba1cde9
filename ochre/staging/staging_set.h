// The host side of staging: what one batch collected. For the core's own files.
#pragma once

#include <memory>
#include <span>

#include "ochre/staging/staging.h"

namespace ochre::gfx {

// One growing array of fixed capacity. Pointers into it stay valid until the batch ends.
class StagingArray {
 public:
  explicit StagingArray(u64 capacity);
  u8* data() { return bytes_.get(); }
  const u8* data() const { return bytes_.get(); }
  u64 size() const { return size_; }
  void Clear() { size_ = 0; }
  // Uninitialised bytes that count `padded`. An overrun is fatal.
  std::span<u8> Append(u64 size, u64 padded);

 private:
  std::unique_ptr<u8[]> bytes_;
  u64 capacity_;
  u64 size_ = 0;
};

struct StagingSet {
  StagingSet();
  StagingArray vertex, uniform, index, storage;
  void Clear();
  // Copies everything to the GPU buffers, ahead of the commands submitted next.
  void Upload() const;
};

void create_staging();
void destroy_staging();
// The batch that is being recorded.
StagingSet& open_staging();
// Empties the open batch and gives it a new epoch.
void begin_staging_batch();
// Takes the open batch away and begins another one; hand it back with return_staging.
std::unique_ptr<StagingSet> take_staging();
void return_staging(std::unique_ptr<StagingSet> set);  // any thread

// How many bytes a batch admits. Tests make it small; before create_staging.
struct StagingCapacities {
  u64 vertex = 16 << 20;
  u64 uniform = (24 << 20) - 5376;
  u64 index = 8 << 20;
  u64 storage = 32 << 20;
};
extern StagingCapacities g_stagingCapacities;

}  // namespace ochre::gfx
