/*
 * Turns one finished frame into GPU submissions and hands the images to presentation. Staging data
 * is uploaded first; then each replayed in-between image is drawn and submitted alone, and last
 * comes the real frame with its downloads and capture. Encoding consumes the frame: its passes are
 * cleared and its staging set is given away.
 */
#include "ochre/frame/sealed_frame.h"

#include <utility>

#include "ochre/copy/efb_ram.h"
#include "ochre/device/device.h"
#include "ochre/frame/frame.h"
#include "ochre/pass/batch.h"
#include "ochre/pass/encoding.h"
#include "ochre/pass/replay.h"
#include "ochre/present/frame_capture.h"
#include "ochre/present/present_statistics.h"
#include "platform/precise_sleep.h"

namespace ochre::gfx {
namespace {

using Image = std::shared_ptr<present::PresentationImage>;

// Image number `number` of the frame; the real one is the last.
void Publish(const SealedFrame& frame, u32 number, Image image, bool threaded) {
  if (image == nullptr) return;  // the window is hidden
  const bool extra = number < frame.between;
  // With between = 2, numbers 0 and 1 are extra, 2 is the real image and the count passed on is 3.
  // targetNanos therefore needs between + 1 entries.
  present::publish_presentation({.image = std::move(image),
                                 .frame = frame.number,
                                 .targetNanos = frame.targetNanos[number],
                                 .spacingNanos = number == 0 ? 0 : frame.spacingNanos,
                                 .extra = extra,
                                 .repeated = extra && !frame.replays},
                                frame.between + 1, threaded || frame.between != 0);
}

}  // namespace

void encode_sealed_frame(SealedFrame& frame, bool threaded) {
  webgpu::fail_if_device_lost();
  upload_batch(*frame.staging);
  // Each image is submitted by itself, so that it is shown while the next one is drawn.
  for (u32 sample = 0; frame.replays && sample < frame.between; ++sample) {
    const wgpu::CommandEncoder encoder = webgpu::g_device.CreateCommandEncoder();
    encode_passes_between(encoder, frame.passes, sample);
    Image image = present::compose(encoder, frame.image);
    submit_staging_commands(encoder.Finish());
    Publish(frame, sample, std::move(image), threaded);
  }

  const wgpu::CommandEncoder encoder = webgpu::g_device.CreateCommandEncoder();
  // The replays read the same passes, so these may be cleared only after this last use.
  encode_passes(encoder, frame.passes);
  efb_ram::encode_async_downloads(encoder);
  const auto capture = present::encode_frame_capture(encoder, frame.image.source, frame.number);
  const Image image = present::compose(encoder, frame.image);
  submit_staging_commands(encoder.Finish());
  frame.passes.clear();
  return_staging(std::move(frame.staging));

  after_submit();
  if (capture) present::complete_frame_capture(*capture);
  present::add_encode_cost(static_cast<u64>(platform::SteadyNanos()) - frame.startNanos);
  // Replayed extras went out in the loop above, leaving only the real image. Without replay the
  // same image is published for every number: with between = 2, for 0, 1 and 2.
  for (u32 number = frame.replays ? frame.between : 0; number <= frame.between; ++number)
    Publish(frame, number, image, threaded);
}

}  // namespace ochre::gfx
