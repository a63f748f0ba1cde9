/*
 * Measures how much magenta a texture's largest level holds before and after enlarging, logs both
 * shares and can write both images as bitmaps. Two environment variables, read once at the first
 * call, switch this on; the folder counts for nothing without the other. Counters that live as
 * long as the program limit the output.
 */
#include "ochre/upscale/upscale_trace.h"

#include <cstdlib>
#include <string>
#include <vector>

#include "ochre/core/bitmap_file.h"
#include "ochre/core/log.h"
#include "ochre/upscale/upscale_worker.h"

namespace ochre::gfx::texture_upscale {
namespace {

constexpr Module Log{"ochre::gfx::texture_upscale"};

constexpr u32 kReports = 16;  // then only textures with magenta in them
constexpr u32 kDumps = 12;

f64 MagentaPercent(ArrayRef<u8> pixels) {
  u64 count = 0;
  for (size_t i = 0; i < pixels.size(); i += 4)
    count += pixels[i] > 120 && pixels[i + 1] < 50 && pixels[i + 2] > 120;
  // 400 is 100 percent times four bytes a pixel: one hit in 16 bytes, which are four pixels, gives
  // 1 * 400 / 16 = 25.
  return pixels.empty() ? 0 : static_cast<f64>(count) * 400 / static_cast<f64>(pixels.size());
}

// The colours, and alpha as grey.
void WritePictures(const std::string& start, ArrayRef<u8> pixels, u32 width, u32 height) {
  write_bmp(start + "_rgb.bmp", pixels.data(), width, height, width * 4, false);
  std::vector<u8> alpha(pixels.size());
  // i | 3 is the alpha byte of the pixel that i lies in: 4 to 7 all read byte 7.
  for (size_t i = 0; i < pixels.size(); ++i) alpha[i] = pixels[i | 3];
  write_bmp(start + "_a.bmp", alpha.data(), width, height, width * 4, false);
}

}  // namespace

void trace_magenta(const Job& job, ArrayRef<u8> source, ArrayRef<u8> enlarged) {
  static const bool wanted = std::getenv("OXBARROW_TEXTURE_UPSCALE_TRACE") != nullptr;
  static const char* folder = std::getenv("OXBARROW_TEXTURE_UPSCALE_DUMP");
  static u32 reports = 0, dumps = 0;
  if (!wanted) return;
  const auto& [width, height, format, levels] = job.shape;
  const u32 factor = job.factor;
  // Both may carry smaller levels behind the largest. These are cut off, so that the two shares
  // speak of the same picture.
  source = source.first(size_t{width} * height * 4);
  enlarged = enlarged.first(source.size() * factor * factor);
  const f64 before = MagentaPercent(source), after = MagentaPercent(enlarged);
  if (reports < kReports || before > 1 || after > 1) {
    ++reports;
    Log.report(OCHRE_LOG_INFO,
               "[upscale-trace] {}x{} fmt={} mips={} factor={} magenta_src={:.2f}% "
               "magenta_dst={:.2f}% hash={:016x}",
               width, height, format, levels, factor, before, after, job.hash);
  }
  if (folder == nullptr || before <= 1 || dumps >= kDumps) return;
  ++dumps;
  const std::string start =
      fmt::format("{}/{:016x}_{}x{}_f{}", folder, job.hash, width, height, format);
  WritePictures(start + "_src", source, width, height);
  WritePictures(start + "_dst", enlarged, width * factor, height * factor);
}

}  // namespace ochre::gfx::texture_upscale
