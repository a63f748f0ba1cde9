// A frame that outgrows the staging buffers is submitted in several batches.
#pragma once

#include <functional>
#include <vector>

#include "ochre/pass/frame_record.h"
#include "ochre/staging/staging.h"

namespace ochre::gfx {

struct StagingSet;

// Uploads what the passes need, before they are encoded. Encoding thread.
void upload_batch(const StagingSet& staging);

// Submits the frame recorded so far and goes on in a fresh batch on the same targets. The caller
// must NOT hold the GPU mutex. A refused draw is decoded again after it.
void split_staging_batch();
// The same with more commands behind those of the frame.
void submit_open_batch(const std::function<void(const wgpu::CommandEncoder&)>& more);
// Makes room, submitting the frame so far if need be. Takes the mutex itself.
void ensure_staging_space(const StagingRequest& request);

}  // namespace ochre::gfx
