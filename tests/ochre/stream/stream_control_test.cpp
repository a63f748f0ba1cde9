// The producer's side of the stream: when bytes take effect, in which order, and what may interrupt
// them.
#include "ochre/stream/stream_control.h"

#include <algorithm>
#include <atomic>
#include <thread>

#include "gx/gx_control.h"
#include "gx/gx_vertex.h"
#include "ochre/state/gx_state.h"
#include "ochre/stream/decoder.h"
#include "ochre/stream/stream_queue.h"
#include "ochre/stream/stream_writer.h"
#include "tests/ochre/stream/fake_renderer.h"
#include "tests/ochre/support/command_bytes.h"

namespace test {
namespace {

using namespace ochre;
using namespace ochre::gx;
using namespace ochre::gx::fifo;

class StreamControlTest : public StreamTest {};

// Queues a callback command with a one-byte payload. The size field counts the payload alone; the
// whole command takes 12 bytes, a number KeepsBytesWhenDecodingFails relies on.
void WriteCallback(u32 id) {
  write_subcommand(kSubHostCallback);
  write_u32(id);
  write_u32(1);
  write_u8(0x77);
}

// The callbacks capture nothing, so they hand their findings to the tests through variables that
// outlive the call.
u32 s_fieldMaskInCallback;
std::vector<u32> s_callbacks;

// Sets register 0x44 to 1, queues a callback, then sets it to 2. The callback has to find 1: 0
// would mean that it ran ahead of the stream, 2 that it ran after it.
TEST_F(StreamControlTest, RunsCallbacksBetweenTheirNeighbours) {
  s_callbacks.clear();
  set_host_callback([](u32 id, const u8* payload, u32 size) {
    EXPECT_EQ(size, 1);
    EXPECT_EQ(payload[0], 0x77);
    s_callbacks.push_back(id);
    s_fieldMaskInCallback = (g_gxState.bpRegs[0x44] & 0xFF);
  });
  // The top byte is the register and the low 24 bits are its value, so this sets 0x44 to 1.
  write_bp(0x44000001);
  WriteCallback(5);
  write_bp(0x44000002);
  drain();
  EXPECT_EQ(s_callbacks, std::vector<u32>{5});
  EXPECT_EQ(s_fieldMaskInCallback, 1);
  EXPECT_EQ((g_gxState.bpRegs[0x44] & 0xFF), 2);
}

// Whatever waits inside the decoder may run guest code, which writes commands and drains them.
TEST_F(StreamControlTest, SurvivesWritersThatInterruptDecoding) {
  // Callback 1 drains what it wrote and therefore sees its own 1. Callback 2 leaves its writes
  // queued and still sees the 0 from before.
  set_host_callback([](u32 id, const u8*, u32) {
    for (u32 i = 0; i < 100'000; ++i) write_bp(0x44000001);  // makes the buffer move
    if (id == 1) drain();
    EXPECT_EQ((g_gxState.bpRegs[0x44] & 0xFF), id == 1 ? 1 : 0);
  });
  WriteCallback(1);
  write_bp(0x44000000);
  drain();
  // The command behind the callback runs after the nested drain has returned, so its 0 wins over
  // the 100,000 ones.
  EXPECT_EQ((g_gxState.bpRegs[0x44] & 0xFF), 0);
  EXPECT_EQ(get_buffer_size(), 0);

  WriteCallback(2);  // this one leaves its bytes for the next drain
  drain();
  // 100,000 commands of 5 bytes. A drain stops at the bytes that were there when it began, so
  // those written by the callback wait.
  EXPECT_EQ(get_buffer_size(), 500'000);
  drain();
  EXPECT_EQ((g_gxState.bpRegs[0x44] & 0xFF), 1);
}

TEST_F(StreamControlTest, KeepsBytesWhenDecodingFails) {
  // Static, so that the lambda can read it without a capture.
  static bool s_fails;
  s_fails = true;
  set_host_callback([](u32, const u8*, u32) {
    write_bp(0x44000003);
    if (s_fails) throw std::runtime_error("guest");
  });
  WriteCallback(1);
  EXPECT_THROW(drain(), std::runtime_error);
  // The 12 bytes of the failed callback command are still there, followed by the 5 that the
  // callback wrote before it threw. The next drain runs the callback again and then reaches that
  // register write.
  EXPECT_EQ(get_buffer_size(), 12 + 5);
  s_fails = false;
  drain();
  EXPECT_EQ((g_gxState.bpRegs[0x44] & 0xFF), 3);
}

TEST_F(StreamControlTest, RecordsDisplayListsThatNeverMisalign) {
  alignas(32) u8 list[64];
  // A filler other than 0 tells padding written by end_display_list() from bytes nobody touched.
  std::fill_n(list, sizeof(list), 0xEE);
  begin_display_list(list, sizeof(list));
  for (u32 i = 0; i < 8; ++i) write_bp(0x44000001);
  // The length is rounded up to a multiple of 32: eight commands of 5 bytes make 40, which becomes
  // 64.
  EXPECT_EQ(end_display_list(), 64);  // 40 bytes and padding
  EXPECT_EQ(list[39], 1);
  EXPECT_EQ(std::count(list + 40, list + 64, 0), 24);
  // Commands written while a list is open go into the list and not into the stream.
  EXPECT_EQ(get_buffer_size(), 0);

  begin_display_list(list, 32);
  for (u32 i = 0; i < 6; ++i) write_bp(0x44000001);
  write_bp(0x44000001);  // the last command that fits ended at 30
  write_u8(0x99);        // would fit, but belongs to nothing
  EXPECT_EQ(end_display_list(), 32);
  // Byte 31 held 0x44 from the first recording. The 0 shows that it was padded over, and that 0x99
  // was refused although one byte was free: after a write that does not fit, later ones are
  // dropped too.
  EXPECT_EQ(list[30], kOpLoadBp);
  EXPECT_EQ(list[31], 0);
}

TEST_F(StreamControlTest, KnowsWhichListsMayChangeTheVertexLayout) {
  struct Case {
    const char* name;
    CommandBytes list;
    bool changes;
  };
  // A list counts as changing the layout when it loads a descriptor, draws, or ends in the middle
  // of a command, so that it cannot be scanned to its end. Matrix indices leave the layout known.
  const Case cases[] = {
      {"BP and padding", CommandBytes().Bp(0x41, 1).U32(0), false},
      {"matrix index", CommandBytes().Cp(0x30, 1).Xf(0x1018, {1}), false},
      {"indexed matrix", CommandBytes().U8(0x20).U32(0).U8(0x48), false},
      {"descriptor", CommandBytes().Cp(0x50, 1), true},
      {"draw", CommandBytes().U8(0x90).U16(0), true},
      {"cut off", CommandBytes().U8(0x61).U16(0), true},
  };
  for (const Case& c : cases) {
    // Makes the layout known again, since a changing list in the round before has left it unknown.
    note_vcd_emitted();
    const std::span<const u8> bytes = c.list;
    EXPECT_EQ(note_display_list_called(bytes.data(), u32(bytes.size())), c.changes) << c.name;
    EXPECT_EQ(vertex_cp_unknown_vcd(), c.changes) << c.name;
  }
}

// ---- Asynchronous decoding. The process has one decoder thread, so all of it is one story. ----

struct AsyncScope {
  // Leaving the scope waits for the decoder before switching it off, also when a test ends early,
  // so that the next test starts with nothing in flight.
  AsyncScope() { set_async_enabled(true); }
  ~AsyncScope() {
    fifo::sync();
    set_async_enabled(false);
  }
};

TEST_F(StreamControlTest, HandsOverWholeDrawsOnly) {
  const AsyncScope async;
  // Holds only as long as no earlier test in this process has started the decoder thread.
  EXPECT_EQ(decoder_native_thread_id(), 0);
  // Tops the buffer up to a size instead of adding that many bytes; zeros are padding to the
  // decoder. After 32767 bytes, fill(32 * 1024) writes just one.
  const auto fill = [](u32 size) {
    while (get_buffer_size() < size) write_u8(0);
  };
  fill(32 * 1024 - 1);
  commit();  // no decoder yet that could be idle
  EXPECT_EQ(get_buffer_size(), 32 * 1024 - 1);
  fill(32 * 1024);
  commit();
  EXPECT_EQ(get_buffer_size(), 0);

  fifo::sync();
  EXPECT_NE(decoder_native_thread_id(), 0);
  EXPECT_TRUE(async_idle());
  // An idle decoder gets work from 2048 bytes on, far below the 32 KiB needed before it has
  // started. Inside a begin even 2048 bytes stay, since a draw must not be split.
  fill(2047);
  commit();
  EXPECT_EQ(get_buffer_size(), 2047);
  fill(2048);
  set_in_begin(true);
  commit();
  EXPECT_EQ(get_buffer_size(), 2048);
  set_in_begin(false);
  commit();
  EXPECT_EQ(get_buffer_size(), 0);

  GXApplyBPReg(0x44, 2);
  fifo::sync();
  EXPECT_EQ((g_gxState.bpRegs[0x44] & 0xFF), 2);
}

TEST(StreamQueueTest, KeepsOrderAndBlocksWhenFull) {
  StreamQueue* queue = new StreamQueue(1024, 2);  // its thread outlives the test
  std::vector<u32> order;
  std::atomic<bool> go{false};
  queue->Start({
      .initializeThread = [] {},
      .process =
          [&](const u8* data, u32) {
            go.wait(false);
            order.push_back(data[0]);
          },
  });
  // Counted after Push() returns, so a push that blocks is not included.
  std::atomic<u32> pushed{0};
  std::jthread producer([&] {
    for (u8 i = 0; i < 10; ++i) {
      StreamBuffer chunk = queue->TakeFree(16);
      chunk.Append(&i, 1);
      queue->Push(std::move(chunk));
      ++pushed;
    }
  });
  // Gives the producer time to run into the limit. The check is an upper bound, so a slow machine
  // cannot make it fail.
  std::this_thread::sleep_for(std::chrono::milliseconds(30));
  EXPECT_LE(pushed, 3);  // one in work, two waiting
  // Has to come before the join: the producer is stuck in Push() until the consumer moves on.
  go = true;
  go.notify_all();
  producer.join();
  // The consumer thread fills `order` without a lock, so it may be read only once the queue has
  // finished.
  queue->Sync();
  EXPECT_EQ(order, (std::vector<u32>{0, 1, 2, 3, 4, 5, 6, 7, 8, 9}));
  queue->Stop();
}

TEST(StreamQueueTest, ThrowsTheDecodersFailureOnce) {
  StreamQueue* queue = new StreamQueue;
  queue->Start({
      .initializeThread = [] {},
      .process = [](const u8*, u32) { throw std::runtime_error("broken"); },
  });
  queue->Push(StreamBuffer(16));
  EXPECT_THROW(queue->Sync(), std::runtime_error);
  queue->Push(StreamBuffer(16));  // dropped
  // Processing the second chunk would throw again, so a quiet return shows that the chunk was
  // dropped and the first failure is not reported twice.
  queue->Sync();
}

}  // namespace
}  // namespace test
