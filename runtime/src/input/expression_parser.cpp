// From an expression's text to its tree, by precedence climbing.
#include <algorithm>
#include <charconv>
#include <string_view>

#include "input/expression_node.h"

namespace InputExpr {
namespace {

// Every level costs stack in parsing, evaluating and freeing, and texts come from files of others.
constexpr u32 kMostLevels = 256;

using NodePointer = std::unique_ptr<Node>;

struct FnInfo {
  std::string_view name;
  NodeKind kind;
  size_t minimum, maximum;  // arguments
};
constexpr FnInfo kFunctions[] = {
    {"not", NodeKind::kNot, 1, 1},     {"if", NodeKind::kIf, 3, 3},
    {"min", NodeKind::kMin, 2, 2},     {"max", NodeKind::kMax, 2, 2},
    {"clamp", NodeKind::kClamp, 3, 3}, {"abs", NodeKind::kAbs, 1, 1},
    {"sqrt", NodeKind::kSqrt, 1, 1},   {"pow", NodeKind::kPow, 2, 2},
    {"sin", NodeKind::kSin, 1, 1},     {"cos", NodeKind::kCos, 1, 1},
    {"tan", NodeKind::kTan, 1, 1},     {"deadzone", NodeKind::kDeadZone, 2, 2},
    {"timer", NodeKind::kTimer, 1, 1}, {"toggle", NodeKind::kToggle, 1, 2},
    {"hold", NodeKind::kHold, 2, 2},   {"tap", NodeKind::kTap, 2, 3},
    {"pulse", NodeKind::kPulse, 2, 2}, {"smooth", NodeKind::kSmooth, 2, 3},
};

struct Operator {
  char sign;
  u32 precedence;
  NodeKind kind;
};
// A higher precedence binds tighter: "1 < 2 & 3 < 4" joins two comparisons.
constexpr Operator kOperators[] = {
    {'|', 1, NodeKind::kOr},     {'^', 2, NodeKind::kXor},      {'&', 3, NodeKind::kAnd},
    {'<', 4, NodeKind::kLess},   {'=', 4, NodeKind::kEqual},    {'>', 4, NodeKind::kGreater},
    {'+', 5, NodeKind::kAdd},    {'-', 5, NodeKind::kSubtract}, {'*', 6, NodeKind::kMultiply},
    {'/', 6, NodeKind::kDivide},
};

// The same in every language of the system.
bool IsBlank(char c) { return c == ' ' || (c >= '\t' && c <= '\r'); }
bool IsDigit(char c) { return c >= '0' && c <= '9'; }
bool IsLetter(char c) { return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || c == '_'; }

enum class TokenKind { kEnd, kInput, kNumber, kName, kSign };

// Recursive descent with one token of lookahead: kind_ and token_ are the token at hand, and
// position_ is just behind it. A parse method starts on its first token and, on success, leaves
// the one after its last. A null node means that error_ is set. Both text_ and token_ are views,
// so the text must outlive the parser.
class Parser {
 public:
  explicit Parser(std::string_view text) : text_(text) { Advance(); }

  NodePointer ParseAll() {
    NodePointer tree = ParseBinary(0);
    if (tree && error_.empty() && kind_ != TokenKind::kEnd) {
      Fail("unexpected trailing input in expression");
    }
    // The tree alone proves nothing: in "1 $" the number is complete when Advance meets the bad
    // character.
    return error_.empty() ? std::move(tree) : nullptr;
  }
  const std::string& error() const { return error_; }

 private:
  // The first mistake counts; what follows it is only its echo.
  NodePointer Fail(const std::string& message) {
    if (error_.empty()) error_ = message;
    // With the end as the current token no sign matches any more, so the loops stop and the calls
    // unwind.
    kind_ = TokenKind::kEnd;
    return nullptr;
  }

  template <class Belongs>
  void TakeWhile(TokenKind kind, Belongs belongs) {
    const size_t start = position_;
    while (position_ < text_.size() && belongs(text_[position_])) ++position_;
    kind_ = kind;
    token_ = text_.substr(start, position_ - start);
  }

  void Advance() {
    while (position_ < text_.size() && IsBlank(text_[position_])) ++position_;
    kind_ = TokenKind::kEnd;
    token_ = {};
    // After a mistake the token stays at kEnd, or parsing would go on behind it.
    if (position_ == text_.size() || !error_.empty()) return;
    const char c = text_[position_];
    if (c == '`') {
      const size_t end = text_.find('`', position_ + 1);
      if (end == std::string_view::npos) {
        Fail("unterminated ` in expression");
        return;
      }
      kind_ = TokenKind::kInput;
      // What stands between the backticks is taken as it is. A name such as "Axis X-" needs them,
      // as its "-" would otherwise be a subtraction.
      token_ = text_.substr(position_ + 1, end - position_ - 1);
      position_ = end + 1;
    } else if (IsDigit(c) || c == '.') {
      // Signs and exponents are not part of a number: "1e3" is the number 1 and the name "e3",
      // which fails as trailing input.
      TakeWhile(TokenKind::kNumber, [](char each) { return IsDigit(each) || each == '.'; });
    } else if (IsLetter(c)) {
      TakeWhile(TokenKind::kName,
                [](char each) { return IsLetter(each) || IsDigit(each) || each == ' '; });
      // Names may contain spaces, so the run also takes those before an operator: "Thumb L & 1"
      // yields "Thumb L " first, and the last space is cut here.
      token_ = token_.substr(0, token_.find_last_not_of(' ') + 1);
    } else if (std::string_view(",()!&|^+-*/><=").find(c) != std::string_view::npos) {
      kind_ = TokenKind::kSign;
      token_ = text_.substr(position_++, 1);
    } else {
      Fail(std::string("unexpected character '") + c + "' in expression");
    }
  }

  // The kind is tested first because token_ is empty at the end and has no first character.
  bool IsSign(char sign) const { return kind_ == TokenKind::kSign && token_[0] == sign; }
  bool Skip(char sign) {
    if (!IsSign(sign)) return false;
    Advance();
    return true;
  }

  // No child may be null, since Measure reads the depth of each.
  template <class... Children>
  NodePointer MakeNode(NodeKind kind, Children... children) {
    auto node = std::make_unique<Node>();
    node->kind = kind;
    (node->children.push_back(std::move(children)), ...);
    return Measure(std::move(node));
  }
  NodePointer Measure(NodePointer node) {
    // A leaf has depth 1, a parent one more than its deepest child. level_ can't bound this, as a
    // chain like 1+1+1 is parsed in a loop but grows one level to the left per operator: 255 of
    // them still pass, 256 fail.
    for (const NodePointer& child : node->children) {
      node->depth = std::max(node->depth, child->depth + 1);
    }
    return node->depth > kMostLevels ? FailTooDeep() : std::move(node);
  }
  NodePointer FailTooDeep() { return Fail("expression has too many levels"); }

  const Operator* CurrentOperator() const {
    const auto found = std::find_if(std::begin(kOperators), std::end(kOperators),
                                    [this](const Operator& each) { return IsSign(each.sign); });
    return found != std::end(kOperators) ? found : nullptr;
  }

  // Takes operators of at least this precedence. The right side asks for one more, so equal ones
  // group to the left: in "8 - 2 - 1" it is parsed with 6, stops at the second minus, and the
  // result is (8 - 2) - 1 = 5. In "1 + 2 * 3" the star has 6 and goes to the right side.
  NodePointer ParseBinary(u32 precedence) {
    NodePointer left = ParseUnary();
    for (const Operator* next = CurrentOperator();
         left && next != nullptr && next->precedence >= precedence; next = CurrentOperator()) {
      // `next` points into the constant table and not at the token, so it stays valid.
      Advance();
      NodePointer right = ParseBinary(next->precedence + 1);
      if (!right) return nullptr;
      left = MakeNode(next->kind, std::move(left), std::move(right));
    }
    return left;
  }

  NodePointer ParseUnary() {
    // Brackets, signs and arguments all nest through here, so this stops the recursion before the
    // tree exists to be measured.
    if (level_ == kMostLevels) return FailTooDeep();
    ++level_;
    NodePointer operand = ParseOperand();
    --level_;
    return operand;
  }

  NodePointer ParseOperand() {
    switch (kind_) {
      case TokenKind::kInput: return TakeInput();
      case TokenKind::kNumber: return TakeNumber();
      case TokenKind::kName: return TakeName();
      default: break;
    }
    // Signs apply to the operand right behind them, before any operator: "-2 * 3" is (0 - 2) * 3.
    if (Skip('+')) return ParseUnary();
    if (Skip('!')) {
      NodePointer operand = ParseUnary();
      return operand ? MakeNode(NodeKind::kNot, std::move(operand)) : nullptr;
    }
    if (Skip('-')) {
      NodePointer operand = ParseUnary();
      // There is no node kind for negation: -x becomes 0 - x, the 0 being the default value of a
      // new node.
      return operand
                 ? MakeNode(NodeKind::kSubtract, MakeNode(NodeKind::kNumber), std::move(operand))
                 : nullptr;
    }
    if (Skip('(')) {
      NodePointer group = ParseBinary(0);
      if (group && !Skip(')')) return Fail("expected closing paren");
      return group;
    }
    return Fail("expected start of expression");
  }

  NodePointer TakeInput() {
    NodePointer node = MakeNode(NodeKind::kInput);
    node->name = token_;
    Advance();
    return node;
  }

  NodePointer TakeNumber() {
    NodePointer node = MakeNode(NodeKind::kNumber);
    // from_chars ignores the system's locale, so the decimal sign is a dot everywhere.
    std::from_chars(token_.data(), token_.data() + token_.size(), node->value);
    Advance();
    return node;
  }

  NodePointer TakeName() {
    // Copied before Advance replaces token_. Only the next token tells a call from an input:
    // "min(1, 2)" is a function, "min" alone an input of that name.
    const std::string name(token_);
    Advance();
    if (Skip('(')) return TakeArguments(name);
    NodePointer node = MakeNode(NodeKind::kInput);
    node->name = name;
    return node;
  }

  NodePointer TakeArguments(const std::string& name) {
    const auto function = std::find_if(std::begin(kFunctions), std::end(kFunctions),
                                       [&](const FnInfo& each) { return each.name == name; });
    if (function == std::end(kFunctions)) return Fail("unknown function '" + name + "'");
    NodePointer node = MakeNode(function->kind);
    // An empty list skips ParseBinary, which would complain about the ")", and gets the clearer
    // message about the argument count below.
    if (!Skip(')')) {
      do {
        NodePointer argument = ParseBinary(0);
        if (!argument) return nullptr;
        node->children.push_back(std::move(argument));
      } while (Skip(','));
      if (!Skip(')')) return Fail("expected closing paren after " + name + " arguments");
    }
    const size_t count = node->children.size();
    if (count < function->minimum || count > function->maximum) {
      return Fail(name + " takes " + std::to_string(function->minimum) + " to " +
                  std::to_string(function->maximum) + " arguments");
    }
    // MakeNode measured the node while it had no children, so its depth is worked out again.
    return Measure(std::move(node));
  }

  std::string_view text_;
  size_t position_ = 0;
  TokenKind kind_ = TokenKind::kEnd;
  std::string_view token_;
  u32 level_ = 0;
  std::string error_;
};

}  // namespace

// Names are copied into the nodes, so the tree doesn't depend on `text`. On success `error` is
// left as it was.
std::unique_ptr<Node> ParseExpression(const std::string& text, std::string& error) {
  Parser parser(text);
  std::unique_ptr<Node> tree = parser.ParseAll();
  if (!tree) error = parser.error();
  return tree;
}

}  // namespace InputExpr
