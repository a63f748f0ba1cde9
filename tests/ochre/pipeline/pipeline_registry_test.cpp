// The registry with pipelines that need no device: what is compiled when, and by whom.
#include <gtest/gtest.h>

#include <mutex>
#include <semaphore>
#include <thread>
#include <vector>

#include "ochre/core/config.h"
#include "ochre/device/device.h"
#include "ochre/pipeline/efb_clear.h"
#include "ochre/pipeline/pipeline_cache_write.h"
#include "ochre/state/pipeline_config.h"

namespace ochre::gfx {
namespace {

using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;

// What the registry hands to the store, in order. Global, because the sink captures nothing; Start
// empties it.
std::vector<PipelineCacheWrite> g_writes;

// Each test calls Start first, and its backend decides who compiles: with Vulkan there are
// workers, with OpenGL the thread that calls has to do it. Create notes each compilation, so the
// tests can check order and thread without a device.
class Registry : public testing::Test {
 protected:
  void Start(wgpu::BackendType backend) {
    g_config.logLevel = OCHRE_LOG_FATAL;
    webgpu::g_backendType = backend;
    g_writes.clear();
    g_pipelineCacheSink = [](PipelineCacheWrite write) { g_writes.push_back(std::move(write)); };
    initialize_pipeline_cache();
  }
  void TearDown() override {
    // More than there are workers: one that still stood at the gate could never finish, and the
    // shutdown needs them done.
    Release(1000);
    shutdown_pipeline_cache();
    set_skip_unready_pipelines(false);
    EXPECT_EQ(queued_pipeline_count(), 0u);
  }

  static gx::PipelineConfig Config(u32 number) {
    gx::PipelineConfig config;
    config.blendOp = number;
    return config;
  }

  // From here on a pipeline holds up the worker that compiles it, until Release.
  static constexpr u32 kSlow = 1000;

  // Notes who was compiled, and by whom.
  CreatePipeline Create(u32 number) {
    // Holds on to the fixture, so no compilation may outlast it; the shutdown in TearDown comes
    // before the members go.
    return [this, number] {
      {
        // The note is made before the gate, so a pipeline that holds up its worker already counts
        // as compiled. The lock ends before it too, or those who wait there would keep the others
        // from their notes.
        const std::lock_guard lock(mutex_);
        compiled_.push_back(number);
        if (std::this_thread::get_id() == test_) inline_.push_back(number);
      }
      if (number >= kSlow) gate_.acquire();
      return wgpu::RenderPipeline();
    };
  }
  u64 Find(u32 number) { return find_pipeline(ShaderType::GX, Config(number), Create(number)); }
  u64 Prewarm(u32 number, u32 frame = 0) {
    return prewarm_pipeline(ShaderType::GX, Config(number), Create(number), frame);
  }

  void Release(u32 workers) { gate_.release(workers); }
  // Gives every worker a slow pipeline, and leaves one more in the background. Returns how many
  // workers stand.
  u32 OccupyWorkers() {
    // Adds slow pipelines until one isn't begun within 200 ms. With two workers, 1000 and 1001 are
    // taken and 1002 stays in the queue, so it returns 2. Call it before anything else compiles,
    // since it goes by the length of the list.
    for (u32 count = 0;; ++count) {
      Prewarm(kSlow + count);
      const auto deadline = Clock::now() + 200ms;
      while (Compiled().size() <= count && Clock::now() < deadline)
        std::this_thread::sleep_for(1ms);
      if (Compiled().size() <= count) return count;
    }
  }

  std::vector<u32> Compiled() {
    const std::lock_guard lock(mutex_);
    return compiled_;
  }
  std::vector<u32> Inline() {
    const std::lock_guard lock(mutex_);
    return inline_;
  }
  // Asks without waiting: false while the pipeline is still in the queue.
  static bool Ready(u64 id) {
    wgpu::RenderPipeline pipeline;
    return try_pipeline(id, pipeline);
  }

 private:
  // The fixture is made on the thread that runs the test, so this id tells its compilations from
  // the workers'.
  const std::thread::id test_ = std::this_thread::get_id();
  std::mutex mutex_;
  std::vector<u32> compiled_, inline_;
  // Starts closed. Releases add up: one that nobody waits for lets a later slow pipeline through.
  std::counting_semaphore<> gate_{0};
};

TEST_F(Registry, EqualConfigurationsCompileOnce) {
  Start(wgpu::BackendType::Vulkan);
  begin_pipeline_frame();
  const u64 id = Find(1);
  EXPECT_EQ(Find(1), id);
  EXPECT_NE(Find(2), id);
  wgpu::RenderPipeline pipeline;
  EXPECT_TRUE(wait_pipeline(id, pipeline));
  // Found again after it is done, as it was while it may still have waited.
  EXPECT_EQ(Find(1), id);
  EXPECT_TRUE(wait_pipeline(Find(2), pipeline));
  EXPECT_EQ(Compiled().size(), 2u);
  EXPECT_TRUE(Inline().empty());
  end_pipeline_frame();
}

TEST_F(Registry, ClearPipelinesAreReadyAtOnceDuringAFrame) {
  Start(wgpu::BackendType::Vulkan);
  // With all workers held up, a pipeline that is ready can only have been compiled by the caller.
  const u32 workers = OccupyWorkers();
  EXPECT_GE(workers, 1u);
  begin_pipeline_frame();
  const u64 id = find_pipeline(ShaderType::Clear, clear::PipelineConfig{}, Create(7));
  EXPECT_TRUE(Ready(id));
  EXPECT_EQ(Inline(), std::vector<u32>{7});
  g_writes.clear();
  for (int frame = 0; frame < 5; ++frame)
    find_pipeline(ShaderType::Clear, clear::PipelineConfig{}, Create(7));
  EXPECT_LE(g_writes.size(), 1u) << "each frame asks, but the store need hear it only once";
  end_pipeline_frame();
}

TEST_F(Registry, TheFrameOvertakesTheBackground) {
  Start(wgpu::BackendType::Vulkan);
  const u32 workers = OccupyWorkers();
  for (const u32 number : {1, 2, 3}) Prewarm(number);
  begin_pipeline_frame();
  Find(4);
  const u64 needed =
      Find(3);  // waited in the background, and goes behind what the frame asked for before
  end_pipeline_frame();
  Release(1);  // one worker compiles the rest in order, up to the slow one
  wgpu::RenderPipeline pipeline;
  EXPECT_TRUE(wait_pipeline(needed, pipeline));
  const std::vector<u32> compiled = Compiled();
  // The list begins with the slow ones that the workers took, then come 4 and 3 from the frame.
  // The slow one from the background may already be noted behind them, so the length is only a
  // minimum.
  ASSERT_GE(compiled.size(), workers + 2);
  EXPECT_EQ(compiled[workers], 4u);
  EXPECT_EQ(compiled[workers + 1], 3u);
}

TEST_F(Registry, WhoIsWaitedForIsNext) {
  Start(wgpu::BackendType::OpenGL);
  Prewarm(1);
  const u64 waited = Prewarm(2);
  wgpu::RenderPipeline pipeline;
  // The deadline has passed already and there is no worker, so this can't succeed. It still moves
  // 2 ahead of 1, which shows when the end of the frame compiles both.
  EXPECT_FALSE(wait_pipeline_until(waited, pipeline, Clock::now()));
  end_pipeline_frame();
  EXPECT_EQ(Compiled(), (std::vector<u32>{2, 1}));
}

TEST_F(Registry, ALongQueueIsNotMadeLonger) {
  Start(wgpu::BackendType::Vulkan);
  // Those at the gate count as queued too, and so does the one in the background. With two workers
  // 3 are standing, and the loop adds 253 to reach 256.
  const u32 standing = OccupyWorkers() + 1;
  begin_pipeline_frame();
  for (u32 i = 0; i < 256 - standing; ++i) Find(i);
  EXPECT_EQ(queued_pipeline_count(), 256u);
  Find(500);  // the one in the background gives way
  EXPECT_EQ(queued_pipeline_count(), 256u);
  EXPECT_TRUE(Inline().empty());
  Find(501);  // none is left there: compiled by the caller
  EXPECT_EQ(Inline(), std::vector<u32>{501});
  set_skip_unready_pipelines(true);  // the player prefers missing draws
  Find(502);
  EXPECT_EQ(queued_pipeline_count(), 257u);
  EXPECT_EQ(Inline().size(), 1u);
  end_pipeline_frame();
}

TEST_F(Registry, WithoutWorkersAFewCompileEachFrame) {
  Start(wgpu::BackendType::OpenGL);
  for (u32 i = 0; i < 7; ++i) Prewarm(i);
  EXPECT_TRUE(Compiled().empty());
  begin_pipeline_frame();
  Find(6);  // drawn now
  EXPECT_EQ(Inline(), std::vector<u32>{6});
  end_pipeline_frame();
  // The end of a frame takes five from the background, in order, besides the one that was drawn.
  // Of seven that leaves number 5.
  EXPECT_EQ(Compiled(), (std::vector<u32>{6, 0, 1, 2, 3, 4}));
  EXPECT_EQ(queued_pipeline_count(), 1u);
}

TEST_F(Registry, UnknownPipelinesAreNotWaitedFor) {
  Start(wgpu::BackendType::Vulkan);
  wgpu::RenderPipeline pipeline;
  // An hour, so that a wait for an id that nobody handed out would not go unnoticed.
  EXPECT_FALSE(wait_pipeline_until(1, pipeline, Clock::now() + 1h));
  EXPECT_FALSE(wait_pipeline_for_persistent_pass(1, pipeline));
  EXPECT_DEATH(wait_pipeline(1, pipeline), "unavailable at its ordered draw boundary");
}

TEST_F(Registry, RemembersTheEarliestUse) {
  Start(wgpu::BackendType::OpenGL);
  Prewarm(1, 50);  // comes from the store, so it need not go there
  EXPECT_TRUE(g_writes.empty());
  const u64 id = Find(1);  // frame 0
  // Frame 0 is earlier than the 50 that was known, so the whole configuration goes to the store
  // with the new number.
  ASSERT_EQ(g_writes.size(), 1u);
  EXPECT_EQ(g_writes[0].hash, id);
  EXPECT_EQ(g_writes[0].configVersion, gx::kPipelineConfigVersion);
  EXPECT_EQ(g_writes[0].config.size(), sizeof(gx::PipelineConfig));
  EXPECT_EQ(g_writes[0].firstFrameUsed, 0u);
  Find(1);  // only says that it was needed
  ASSERT_EQ(g_writes.size(), 2u);
  EXPECT_EQ(g_writes[1].hash, id);
  EXPECT_TRUE(g_writes[1].config.empty());
}

TEST_F(Registry, ThePrewarmEndsWithItsLastPipeline) {
  Start(wgpu::BackendType::OpenGL);
  start_pipeline_prewarm();
  EXPECT_FALSE(pipeline_prewarm_active());  // nothing was stored
  Prewarm(1);
  // Called again, as the first call found an empty queue and so began nothing.
  start_pipeline_prewarm();
  EXPECT_TRUE(pipeline_prewarm_active());
  begin_pipeline_frame();
  end_pipeline_frame();
  EXPECT_FALSE(pipeline_prewarm_active());
}

}  // namespace
}  // namespace ochre::gfx
