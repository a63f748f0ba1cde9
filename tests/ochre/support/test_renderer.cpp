/*
 * Runs the whole renderer for a test: the constructor prepares a display, the environment and a
 * folder and then starts it, and the destructor shuts it down. A frame goes through BeginFrame,
 * Decode and EndFrame in this order, which Render does in one call. The functions that read
 * textures wait for the frame worker first, as encoding may overlap with the caller.
 */
#include "tests/ochre/support/test_renderer.h"

#include <unistd.h>

#include <cstdlib>
#include <filesystem>
#include <stdexcept>
#include <string>

#include "ochre/device/device.h"
#include "ochre/pass/frame_worker.h"
#include "ochre/stream/stream_control.h"
#include "tests/ochre/support/virtual_display.h"

namespace test {
namespace {

std::string OwnFolder() {
  // The process id keeps test programs that run at the same time out of each other's folders.
  return std::filesystem::temp_directory_path() / ("ochre-test-" + std::to_string(getpid()));
}

}  // namespace

TestRenderer::TestRenderer(const Options& options) {
  // Display and environment variables are set before ochre_initialize(), so that they are in place
  // when the renderer starts. Both outcomes of an option are written out, so a value inherited
  // from the shell or an earlier renderer has no effect.
  UseVirtualDisplay();
  if (options.validate) {
    setenv("OXBARROW_VALIDATE_GPU", "1", 1);
  } else {
    unsetenv("OXBARROW_VALIDATE_GPU");
  }
  setenv("OXBARROW_OCHRE_OVERLAP_ENCODE", options.overlap ? "1" : "0", 1);
  // The configuration points into this string, so those pointers hold only until the constructor
  // returns.
  const std::string folder = options.folder.empty() ? OwnFolder() : options.folder;
  std::filesystem::create_directories(folder);
  OchreConfig config{};
  config.appName = "Renderer test";
  config.configPath = folder.c_str();
  config.cachePath = folder.c_str();
  config.desiredBackend = options.backend;
  config.msaa = options.msaa;
  config.textureReplacements = options.textureReplacements;
  config.textureDumps = options.textureReplacements;
  config.windowWidth = options.windowWidth;
  config.windowHeight = options.windowHeight;
  config.logLevel =
      std::getenv("OXBARROW_TEST_LOG") != nullptr ? OCHRE_LOG_DEBUG : OCHRE_LOG_WARNING;
  VISetFrameBufferScale(options.scale);
  info_ = ochre_initialize(0, nullptr, &config);
  if (info_.failed != 0)
    throw std::runtime_error(std::string("the renderer did not start: ") + info_.errorMessage);
}

TestRenderer::~TestRenderer() {
  // Shut down first, so that the renderer is done with its files when the folder goes. A folder
  // named in the options is left alone.
  ochre_shutdown();
  std::error_code ignored;
  // With an error code, remove_all() reports a failure there and does not throw out of the
  // destructor.
  std::filesystem::remove_all(OwnFolder(), ignored);
}

void TestRenderer::BeginFrame() {
  ochre_update();
  if (!ochre_begin_frame()) throw std::runtime_error("no frame could be opened");
}

void TestRenderer::Decode(std::span<const u8> commands) {
  ochre::gx::fifo::process_all(commands.data(), static_cast<u32>(commands.size()), true);
}

void TestRenderer::EndFrame() { ochre_end_frame(); }

Picture TestRenderer::FrameBuffer() {
  // Without the wait, the texture could be read before the worker has finished encoding the frame.
  ochre::gfx::wait_worker_idle(false);
  return ReadTexture(ochre::webgpu::present_source().texture);
}

Picture TestRenderer::Shown() {
  ochre::gfx::wait_worker_idle(false);
  return ReadTexture(ochre::webgpu::current_present_source().texture);
}

Picture TestRenderer::Window() { return ReadWindow(info_.window); }

Picture TestRenderer::Render(std::span<const u8> commands) {
  BeginFrame();
  Decode(commands);
  EndFrame();
  return FrameBuffer();
}

}  // namespace test
