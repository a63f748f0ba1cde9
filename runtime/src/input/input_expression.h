// A small language that makes one number out of a controller's inputs, such as
//
//   toggle(`Button A`) | `Trigger L` > 0.5
//
// Inputs are names, in backticks or plain. Operators, weakest first: | ^ & < = > + - * / and the
// prefixes ! - +.
#pragma once

#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "platform/types.h"

namespace InputExpr {

struct Node;

// The value of an input: 0 or 1 for a button, 0 to 1 for an axis' direction.
using Resolver = std::function<f64(const std::string& name)>;

// A parsed text. Functions such as toggle and hold remember what they saw, so evaluate it once a
// frame, and only on one thread at a time.
class Expression {
 public:
  Expression();
  ~Expression();
  Expression(Expression&& other) noexcept;
  Expression& operator=(Expression&& other) noexcept;

  // False with a message for the player, and `out` empty, when the text is wrong. A blank text is
  // the empty expression.
  static bool Parse(const std::string& text, Expression& out, std::string& error);

  bool IsEmpty() const { return root_ == nullptr; }
  f64 Evaluate(const Resolver& resolver) const;  // 0 when empty
  std::vector<std::string> ReferencedInputs() const;

 private:
  std::unique_ptr<Node> root_;
};

// Nanoseconds of a clock that never goes back. Tests replace it; null: the machine's.
void ReplaceClock(s64 (*nanos)());

}  // namespace InputExpr
