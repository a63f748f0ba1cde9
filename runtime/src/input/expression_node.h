// The tree behind an input expression: made by the parser, worked out by the evaluation.
#pragma once

#include <memory>
#include <string>
#include <vector>

#include "platform/types.h"

namespace InputExpr {

enum class NodeKind : u32 {
  kNumber,
  kInput,
  kNot,
  kAdd,
  kSubtract,
  kMultiply,
  kDivide,
  kAnd,
  kOr,
  kXor,
  kGreater,
  kLess,
  kEqual,
  kIf,
  kMin,
  kMax,
  kClamp,
  kAbs,
  kSqrt,
  kPow,
  kSin,
  kCos,
  kTan,
  kDeadZone,
  kTimer,
  kToggle,
  kHold,
  kTap,
  kPulse,
  kSmooth,
};

struct Node {
  NodeKind kind = NodeKind::kNumber;
  f64 value = 0;
  std::string name;
  std::vector<std::unique_ptr<Node>> children;
  u32 depth = 1;

  // What the functions with a memory remember.
  bool wasReleased = false;
  bool isOn = false;
  s32 presses = 0;
  f64 smoothed = 0;
  s64 time = 0;  // nanoseconds
  bool hasTime = false;
};

// Null: `error` says why. `text` is not blank.
std::unique_ptr<Node> ParseExpression(const std::string& text, std::string& error);

}  // namespace InputExpr
