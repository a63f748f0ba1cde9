/*
 * Logs what the game received from its reads and, when asked, captures the raw records in a file.
 * Each sample is reduced to the parts worth comparing, and a difference from the previous one
 * decides about the capture and, after the first few, about the general log line. The twist trace
 * goes by its own coarse steps of roll instead. Function-local statics hold the previous values
 * and the budgets without a lock, so calls must come from one thread. The frame pace report is
 * independent of the samples and goes by time.
 */
#include "input/sample_traces.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <fstream>
#include <iostream>
#include <numbers>
#include <stdexcept>

#include "diagnostics/performance_counters.h"
#include "guest_memory.h"
#include "input/kpad_status.h"
#include "ochre.h"
#include "platform/big_endian.h"
#include "platform/precise_sleep.h"

namespace {

// What makes a sample worth a line when it changes.
struct Compared {
  u32 buttons = 0;
  f32 stick[2] = {};
  u32 pointerValid = 0xFF;  // differs from the first sample's
  f32 pointer[2] = {};
  f32 depthDirection = 0;
  f32 roll = 0;
  f32 remoteGesture[3] = {};
  f32 nunchukGesture[3] = {};

  // Compares floats exactly, so the slightest movement of the pointer counts as a change.
  bool operator==(const Compared&) const = default;
};

// Takes the buttons from the reading and not from the sample, so buttons added to skip the intro
// are no change. Distance and pitch are left out too.
Compared ComparedPart(const ProducedSample& produced) {
  const KelvaneKeyboardMouse::Reading& reading = produced.reading;
  Compared part;
  part.buttons = reading.buttons;
  std::copy_n(reading.stick, 2, part.stick);
  part.pointerValid = produced.pointerValid;
  std::copy_n(produced.pointer, 2, part.pointer);
  part.depthDirection = reading.depthDirection;
  part.roll = reading.angles[0];
  std::copy_n(reading.remoteGesture, 3, part.remoteGesture);
  std::copy_n(reading.nunchukGesture, 3, part.nunchukGesture);
  return part;
}

// Holds a reference, so it is meant to live only within the output expression.
struct Triple {
  const f32 (&values)[3];
};
std::ostream& operator<<(std::ostream& out, Triple triple) {
  return out << triple.values[0] << ',' << triple.values[1] << ',' << triple.values[2];
}

void TraceTwist(const ProducedSample& produced) {
  static s32 lastBucket = 0;
  static u32 traces = 0;
  const f32 roll = produced.reading.angles[0];
  // Rounds the roll to eighths of a turn: 50 degrees is 1.11 eighths and falls into bucket 1, 90
  // degrees into bucket 2. Small wobbles within a bucket give no line.
  const s32 bucket = static_cast<s32>(std::lround(roll * 4 / std::numbers::pi_v<f32>));
  if (bucket != lastBucket && traces < 200) {
    ++traces;
    std::cerr << "[runtime] [kelvane-twist] retrace=" << produced.retrace
              << " roll_deg=" << roll * 57.29578f << " acc=" << Triple{produced.sample.acc}
              << " horizon=" << std::cos(roll) << ',' << std::sin(roll) << " hold=0x" << std::hex
              << produced.sample.hold << std::dec << std::endl;
  }
  lastBucket = bucket;
}

void TraceRead(const ProducedSample& produced, bool changed) {
  static u32 traces = 0;
  // The first 8 reads are logged in any case, later ones only when something changed, up to 128 in
  // all.
  if (traces >= 128 || (traces >= 8 && !changed)) return;
  ++traces;
  const KelvaneKeyboardMouse::Reading& reading = produced.reading;
  std::cerr << "[runtime] [kelvane-keyboard-kpad] retrace=" << produced.retrace << std::hex
            << " destination=0x" << produced.address << " hold=0x" << produced.sample.hold
            << " trigger=0x" << Memory::Read32(produced.address + KpadStatus::kTriggered)
            << " release=0x" << Memory::Read32(produced.address + KpadStatus::kReleased) << std::dec
            << " stick=" << reading.stick[0] << ',' << reading.stick[1]
            << " pointer=" << produced.pointerValid << " xy=" << produced.pointer[0] << ','
            << produced.pointer[1] << " depth_direction=" << reading.depthDirection
            << " distance=" << reading.distance << " distance_delta=" << reading.distanceDelta
            << " roll=" << reading.angles[0] << " remote_gesture=" << Triple{reading.remoteGesture}
            << " nunchuk_gesture=" << Triple{reading.nunchukGesture} << std::endl;
}

// Opened for each record, so that the file is whole whenever the game ends.
void Capture(const ProducedSample& produced) {
  // An unset or empty variable turns the capture off. It is looked up once.
  static const char* const path = std::getenv("OXBARROW_KELVANE_INPUT_CAPTURE_PATH");
  static u32 records = 0;
  if (!path || *path == 0 || records >= 128) return;
  // The first record of a run replaces an older file; the later ones are appended.
  std::ofstream file(path, std::ios::binary | (records == 0 ? std::ios::trunc : std::ios::app));
  if (!file) throw std::runtime_error("Cannot capture Kelvane input diagnostic");
  ++records;
  // Each record is 8 bytes of header, retrace and address with the high byte first, followed by
  // the game's record unchanged.
  char header[8];
  StoreBigEndian(header, produced.retrace);
  StoreBigEndian(header + 4, produced.address);
  file.write(header, sizeof header);
  file.write(reinterpret_cast<const char*>(Memory::GetPointer(produced.address, KpadStatus::kSize)),
             KpadStatus::kSize);
  file.close();
  // Checked after closing, because buffered bytes may fail to reach the disk only then.
  if (!file) throw std::runtime_error("Incomplete Kelvane input diagnostic");
}

}  // namespace

void TraceProducedSample(const ProducedSample& produced) {
  static Compared previous;
  const Compared now = ComparedPart(produced);
  // The first sample always differs, through the initial pointerValid of 0xFF, and so is captured.
  const bool changed = now != previous;
  // Stored before the tracing, since Capture may throw and the next comparison must still start
  // from this sample.
  previous = now;
  TraceTwist(produced);
  TraceRead(produced, changed);
  if (changed) Capture(produced);
}

void TraceFramePace() {
  static const bool enabled = std::getenv("OXBARROW_KELVANE_PERFORMANCE_TRACE") != nullptr;
  // Zero makes the first enabled call report at once.
  static s64 reportAt = 0;
  if (!enabled || platform::SteadyNanos() < reportAt) return;
  reportAt = platform::SteadyNanos() + 5'000'000'000;
  OchrePresentTiming timing{};
  ochre_get_present_timing(&timing);
  std::cerr << "[runtime] [kelvane-performance] presents=" << timing.totalPresents
            << " window_samples=" << timing.recentPresents << " fps=" << timing.framesPerSecond
            << " effective_fps=" << timing.uniqueFramesPerSecond << " average_ms=" << timing.meanMs
            << " p95_ms=" << timing.p95Ms << "\n[runtime] ";
  KelvanePerformance::Report(std::cerr) << std::flush;
}
