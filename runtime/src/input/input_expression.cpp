/*
 * Works out a parsed expression by walking its tree. Evaluate makes an Evaluation, which reads the
 * clock a single time, so the whole walk sees one moment. Toggles, holds, timers and their like
 * keep their memory in the tree's nodes, so a result depends on earlier calls too. Logic works on
 * plain numbers, which lets half-pressed triggers pass through it.
 */
#include "input/input_expression.h"

#include <algorithm>
#include <cmath>

#include "input/expression_node.h"
#include "platform/precise_sleep.h"

namespace InputExpr {
namespace {

s64 (*g_clock)() = platform::SteadyNanos;

constexpr f64 kNanos = 1e9;

// Exactly 0.5 is pressed here, while the condition of kIf and the reset of Toggle need more than
// 0.5.
bool IsPressed(f64 value) { return value >= 0.5; }

// Limits also what is no number.
f64 Limit(f64 value, f64 low, f64 high) { return value > low ? std::min(value, high) : low; }

// Working out one tree at one moment.
class Evaluation {
 public:
  explicit Evaluation(const Resolver& resolver) : resolver_(resolver), now_(g_clock()) {}

  f64 Eval(Node& node) const {
    switch (node.kind) {
      case NodeKind::kNumber: return node.value;
      case NodeKind::kInput: return resolver_ ? resolver_(node.name) : 0;
      case NodeKind::kNot: return 1 - Arg(node, 0);
      case NodeKind::kAdd: return Arg(node, 0) + Arg(node, 1);
      case NodeKind::kSubtract: return Arg(node, 0) - Arg(node, 1);
      case NodeKind::kMultiply: return Arg(node, 0) * Arg(node, 1);
      case NodeKind::kDivide: return Divide(Arg(node, 0), Arg(node, 1));
      // And takes the smaller value, or the larger: 0.3 and 0.8 give 0.3 or 0.8.
      case NodeKind::kAnd:
      case NodeKind::kMin: return std::min(Arg(node, 0), Arg(node, 1));
      case NodeKind::kOr:
      case NodeKind::kMax: return std::max(Arg(node, 0), Arg(node, 1));
      case NodeKind::kXor: return Xor(Arg(node, 0), Arg(node, 1));
      case NodeKind::kGreater: return Arg(node, 0) > Arg(node, 1);
      case NodeKind::kLess: return Arg(node, 0) < Arg(node, 1);
      case NodeKind::kEqual: return Arg(node, 0) == Arg(node, 1);
      // Just the chosen branch is evaluated, so a toggle or tap in the other one sees no presses
      // meanwhile.
      case NodeKind::kIf: return Arg(node, Arg(node, 0) > 0.5 ? 1 : 2);
      case NodeKind::kClamp: return Clamp(Arg(node, 0), Arg(node, 1), Arg(node, 2));
      case NodeKind::kAbs: return std::abs(Arg(node, 0));
      case NodeKind::kSqrt: return std::sqrt(Arg(node, 0));
      case NodeKind::kPow: return std::pow(Arg(node, 0), Arg(node, 1));
      case NodeKind::kSin: return std::sin(Arg(node, 0));
      case NodeKind::kCos: return std::cos(Arg(node, 0));
      case NodeKind::kTan: return std::tan(Arg(node, 0));
      case NodeKind::kDeadZone: return DeadZone(Arg(node, 0), Arg(node, 1));
      case NodeKind::kTimer: return Timer(node);
      case NodeKind::kToggle: return Toggle(node);
      case NodeKind::kHold: return Hold(node);
      case NodeKind::kTap: return Tap(node);
      case NodeKind::kPulse: return Pulse(node);
      case NodeKind::kSmooth: return Smooth(node);
    }
    return 0;
  }

 private:
  f64 Arg(Node& node, size_t index) const { return Eval(*node.children[index]); }
  static bool Has(const Node& node, size_t index) { return index < node.children.size(); }

  static f64 Divide(f64 a, f64 b) { return b == 0 || std::isnan(b) ? 0 : a / b; }
  // With 0 and 1 this is the usual exclusive or; 0.8 and 0.3 give max(min(0.7, 0.8), min(0.2,
  // 0.3)) = 0.7.
  static f64 Xor(f64 a, f64 b) { return std::max(std::min(1 - b, a), std::min(1 - a, b)); }
  // The bounds may come in either order: 5 with bounds 3 and 1 gives max(1, min(5, 3)) = 3.
  static f64 Clamp(f64 value, f64 a, f64 b) {
    return std::max(std::min(a, b), std::min(value, std::max(a, b)));
  }
  // Cuts off the zone and stretches the rest to the full range, keeping the sign: -0.6 with a zone
  // of 0.2 gives -(0.4 / 0.8) = -0.5. The zone ends at 0.999 so that the divisor can't become 0.
  static f64 DeadZone(f64 value, f64 zone) {
    const f64 dead = Limit(zone, 0, 0.999);
    return std::copysign(std::max(std::abs(value) - dead, 0.0) / (1 - dead), value);
  }

  // Seconds since the node's time, which starts when it is first evaluated.
  f64 Elapsed(Node& node) const {
    if (!node.hasTime) Restart(node);
    return static_cast<f64>(now_ - node.time) / kNanos;
  }
  void Restart(Node& node) const {
    node.time = now_;
    node.hasTime = true;
  }

  // A press counts only after the input was seen released.
  static bool IsNewPress(Node& node, f64 value) {
    const bool isNew = IsPressed(value) && node.wasReleased;
    node.wasReleased = !IsPressed(value);
    return isNew;
  }

  // Climbs from 0 towards 1 in each period, then starts again. With a period of 2 seconds and 5
  // elapsed, periods is 2.5: the result is 0.5 and the start moves on by 4 seconds.
  f64 Timer(Node& node) const {
    const f64 period = Arg(node, 0);
    const f64 periods = Elapsed(node) / period;
    constexpr f64 kMostPeriods = 1e15;  // beyond, there is no period to speak of
    // Negated so that NaN lands here too: a period of 0 gives NaN or an infinity, and both restart
    // the timer.
    if (!(periods >= 0 && periods < kMostPeriods)) {
      Restart(node);
      return 0;
    }
    const f64 whole = std::floor(periods);
    // Moving by whole periods, not to now, carries the remainder over into the next one.
    if (whole > 0) node.time += static_cast<s64>(whole * period * kNanos);
    return periods - whole;
  }

  f64 Toggle(Node& node) const {
    if (IsNewPress(node, Arg(node, 0))) node.isOn = !node.isOn;
    // Comes after the press, so an active reset wins over a new press.
    if (Has(node, 1) && Arg(node, 1) > 0.5) node.isOn = false;
    return node.isOn;
  }

  // Turns on when the input has been down for the given seconds, and stays on until it is up. Each
  // call that sees it up restarts the time, so held counts from the last such call.
  f64 Hold(Node& node) const {
    const f64 held = Elapsed(node);
    const bool pressed = IsPressed(Arg(node, 0));
    const f64 seconds = Arg(node, 1);
    if (!pressed) Restart(node);
    node.isOn = pressed && (node.isOn || held >= seconds);
    return node.isOn;
  }

  // Counts presses from the first one, which starts the window, and is 1 while the press that
  // reaches the wanted number is held. The count is cleared by a call that finds the input up
  // after the window, so a long last press stays valid. A press too many makes the result 0 again.
  f64 Tap(Node& node) const {
    const f64 value = Arg(node, 0);
    const f64 window = Arg(node, 1);
    // Adding 0.5 before the cast rounds to the nearest whole number: 2.6 becomes 3.1, then 3.
    const s32 wanted = Has(node, 2) ? static_cast<s32>(Limit(Arg(node, 2) + 0.5, 1, 64)) : 2;
    if (IsNewPress(node, value)) {
      if (node.presses++ == 0) Restart(node);
    } else if (!IsPressed(value) && node.presses != 0 && Elapsed(node) > window) {
      node.presses = 0;
    }
    return IsPressed(value) && node.presses == wanted;
  }

  // Stays on for the given seconds after a press, held or not. Here node.time is the end of the
  // pulse, not a start. A press during a pulse adds to that end: with 2 seconds, presses at 0 and
  // 1 last until 4.
  f64 Pulse(Node& node) const {
    const bool isNew = IsNewPress(node, Arg(node, 0));
    const f64 seconds = Limit(Arg(node, 1), 0, 3600);
    // An expired pulse ends first, so that a press in this call counts from now and not from the
    // old end.
    if (node.isOn && now_ >= node.time) node.isOn = false;
    if (isNew) {
      if (!node.isOn) node.time = now_;
      node.time += static_cast<s64>(seconds * kNanos);
      node.isOn = now_ < node.time;
    }
    return node.isOn;
  }

  // Follows the target by at most elapsed / seconds per call: with 0.5 seconds and 0.1 elapsed, by
  // 0.2. A third argument gives falling its own time.
  f64 Smooth(Node& node) const {
    const f64 target = Arg(node, 0);
    const f64 up = Arg(node, 1);
    const f64 down = Has(node, 2) ? Arg(node, 2) : up;
    const f64 seconds = target < node.smoothed ? down : up;
    const f64 elapsed = Elapsed(node);
    Restart(node);
    // An endless step lets the clamp pass the target straight through.
    const bool jumps = seconds == 0 || std::isnan(seconds);
    const f64 step = jumps ? HUGE_VAL : std::abs(elapsed / seconds);
    // What is no number would stay for ever.
    if (std::isfinite(target)) {
      node.smoothed = Clamp(target, node.smoothed - step, node.smoothed + step);
    }
    return node.smoothed;
  }

  const Resolver& resolver_;
  s64 now_;
};

void Collect(const Node& node, std::vector<std::string>& names) {
  if (node.kind == NodeKind::kInput &&
      std::find(names.begin(), names.end(), node.name) == names.end()) {
    names.push_back(node.name);
  }
  for (const auto& child : node.children) Collect(*child, names);
}

}  // namespace

// Defaulted here because Node is incomplete in the header, where unique_ptr couldn't delete it.
Expression::Expression() = default;
Expression::~Expression() = default;
Expression::Expression(Expression&& other) noexcept = default;
Expression& Expression::operator=(Expression&& other) noexcept = default;

bool Expression::Parse(const std::string& text, Expression& out, std::string& error) {
  out.root_ = nullptr;
  if (text.find_first_not_of(" \t\n\r") == std::string::npos) return true;
  out.root_ = ParseExpression(text, error);
  return out.root_ != nullptr;
}

// The const covers the pointer alone; the nodes' memory changes during the walk.
f64 Expression::Evaluate(const Resolver& resolver) const {
  return root_ ? Evaluation(resolver).Eval(*root_) : 0;
}

std::vector<std::string> Expression::ReferencedInputs() const {
  std::vector<std::string> names;
  if (root_) Collect(*root_, names);
  return names;
}

void ReplaceClock(s64 (*nanos)()) { g_clock = nanos != nullptr ? nanos : platform::SteadyNanos; }

}  // namespace InputExpr
