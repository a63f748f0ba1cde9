/*
 * Stamps the stages of a frame with the steady clock and sums up the time between them.
 * NoteInputRead keeps read times in a ring, NoteXfbCopy picks the input that the copied frame
 * could have seen, and NoteHandoff takes over the newest copy. The next NoteInputRead asks the
 * renderer for its last present and closes the frame. Copies cross from the decoding thread to the
 * main thread in atomics.
 */
#include "bridge/input_latency.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <iostream>

#include "ochre.h"
#include "platform/precise_sleep.h"

namespace KelvaneInputLatency {
namespace {

constexpr s64 kReportInterval = 10'000'000'000;

// A leg of the way. Added to on one thread, taken on another.
struct Leg {
  std::atomic<u64> count{0};
  std::atomic<s64> sum{0};
  std::atomic<s64> worst{0};

  void Add(s64 nanos) {
    ++count;
    sum += nanos;
    s64 before = worst;
    // A failed exchange reloads `before`, so the loop also ends when another thread has stored a
    // sample at least as bad.
    while (nanos > before && !worst.compare_exchange_weak(before, nanos)) {
    }
  }
};

struct Summary {
  u64 count;
  f64 averageMs;
  f64 worstMs;
};
// Starts the leg anew. A sample added meanwhile may be split between two summaries.
Summary Take(Leg& leg) {
  const u64 count = leg.count.exchange(0);
  const s64 sum = leg.sum.exchange(0);
  const s64 worst = leg.worst.exchange(0);
  const f64 average = count == 0 ? 0 : static_cast<f64>(sum) * 1e-6 / static_cast<f64>(count);
  return {count, average, static_cast<f64>(worst) * 1e-6};
}

Leg g_inputToCopy, g_copyToHandoff, g_handoffToPresent, g_inputToPresent;

// The latest reads. Another thread may miss the newest one, which the measurement bears.
std::array<std::atomic<s64>, 16> g_inputs;
std::atomic<u32> g_inputIndex{0};
// Starts at 1 because a submit time of 0 means none: NoteXfbCopy would then search up to the
// present moment, while 1 finds no input.
std::atomic<s64> g_latestInput{1};

thread_local constinit s64 t_decodingSubmitTime = 0;

// The latest copy.
std::atomic<s64> g_copyNanos{0};
std::atomic<s64> g_copyInputNanos{0};  // 0: no input belongs to it
std::atomic<u32> g_copySequence{0};

// The latest hand-off. Main thread.
u32 g_handedSequence = 0;
s64 g_handoffNanos = 0;
s64 g_handoffInputNanos = 0;
bool g_awaitingPresent = false;
s64 g_nextReport = 0;

// 0: there was none.
s64 LatestInputBefore(s64 time) {
  s64 latest = 0;
  // The ring's slots are not in order of time, so all are compared. With reads at 100, 200 and
  // 300, a time of 250 gives 200.
  for (const auto& slot : g_inputs) {
    const s64 input = slot.load(std::memory_order_relaxed);
    if (input <= time) latest = std::max(latest, input);
  }
  return latest;
}

void NotePresent() {
  const s64 presented = static_cast<s64>(ochre_last_present_steady_nanos());
  // A present from before the hand-off showed an earlier picture; this one goes on waiting.
  if (!g_awaitingPresent || presented < g_handoffNanos) return;
  g_awaitingPresent = false;
  g_handoffToPresent.Add(presented - g_handoffNanos);
  if (g_handoffInputNanos != 0 && g_handoffInputNanos <= presented) {
    g_inputToPresent.Add(presented - g_handoffInputNanos);
  }
}

void Report() {
  const Summary toCopy = Take(g_inputToCopy);
  const Summary toHandoff = Take(g_copyToHandoff);
  const Summary toPresent = Take(g_handoffToPresent);
  const Summary whole = Take(g_inputToPresent);
  std::cerr << "[runtime] [kelvane-input-latency] frames=" << whole.count
            << " input_to_copy_avg_ms=" << toCopy.averageMs
            << " input_to_copy_worst_ms=" << toCopy.worstMs
            << " copy_to_vi_avg_ms=" << toHandoff.averageMs
            << " vi_to_present_avg_ms=" << toPresent.averageMs
            << " input_to_present_avg_ms=" << whole.averageMs
            << " input_to_present_worst_ms=" << whole.worstMs << std::endl;
}

}  // namespace

s64 NowNanos() { return platform::SteadyNanos(); }

void NoteInputRead() {
  const s64 now = NowNanos();
  // The index may overflow: 2^32 is a multiple of 16, so the slots go on in turn.
  g_inputs[g_inputIndex++ % g_inputs.size()].store(now, std::memory_order_relaxed);
  g_latestInput.store(now, std::memory_order_relaxed);
  NotePresent();
  if (now < g_nextReport) return;
  // The first read only starts the interval.
  if (g_nextReport != 0) Report();
  g_nextReport = now + kReportInterval;
}

s64 LatestInputNanos() { return g_latestInput.load(std::memory_order_relaxed); }

void SetDecodingSubmitTime(s64 nanos) { t_decodingSubmitTime = nanos; }
s64 DecodingSubmitTime() { return t_decodingSubmitTime; }

void NoteXfbCopy() {
  const s64 now = NowNanos();
  const s64 input = LatestInputBefore(t_decodingSubmitTime != 0 ? t_decodingSubmitTime : now);
  g_copyNanos = now;
  g_copyInputNanos = input;
  // Raised after the times are stored: NoteHandoff reads the number first, so a new one never
  // comes with times older than its copy.
  ++g_copySequence;
  if (input != 0) g_inputToCopy.Add(now - input);
}

void NoteHandoff() {
  const u32 sequence = g_copySequence;
  // Without a new copy the same picture stays up and must not count twice.
  if (sequence == g_handedSequence) return;
  g_handedSequence = sequence;
  g_handoffNanos = NowNanos();
  g_handoffInputNanos = g_copyInputNanos;
  // Another copy may store its time after the hand-off was stamped, which would make the
  // difference negative.
  g_copyToHandoff.Add(std::max<s64>(g_handoffNanos - g_copyNanos, 0));
  g_awaitingPresent = true;
}

}  // namespace KelvaneInputLatency
