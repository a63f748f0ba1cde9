// The language of binding expressions.
#include "input/input_expression.h"

#include <gtest/gtest.h>

#include <cmath>
#include <map>

namespace {

using InputExpr::Expression;

// Counts nanoseconds, since Remember turns seconds into it by 1e9. It stands outside the fixture,
// so the clock's lambda can read it without a capture.
s64 g_now = 0;

class InputExpressions : public testing::Test {
 protected:
  InputExpressions() {
    InputExpr::ReplaceClock([] { return g_now; });
  }
  ~InputExpressions() override { InputExpr::ReplaceClock(nullptr); }

  Expression Parse(const std::string& text) {
    Expression expression;
    std::string error;
    // EXPECT and not ASSERT, because a function that returns a value can't use ASSERT. After a
    // failure the caller goes on with whatever Parse left in the expression.
    EXPECT_TRUE(Expression::Parse(text, expression, error)) << text << ": " << error;
    return expression;
  }
  f64 Value(const Expression& expression) {
    // The map's operator[] adds a missing name with the value 0, so `nobody knows` comes out as 0
    // through this lookup and not through a rule of the language.
    return expression.Evaluate([this](const std::string& name) { return inputs[name]; });
  }

  std::map<std::string, f64> inputs = {{"Button A", 1}, {"B", 0.25}, {"Axis X+", 0.5}};
};

TEST_F(InputExpressions, Calculate) {
  struct Case {
    const char* text;
    f64 expected;
  };
  // Repeated operators group to the left: 1 - 2 - 3 is -4 and not 2, and 8 / 4 / 2 is 1 and not 4.
  // For the fuzzy operators, "Button A & !B" is the smaller of 1 and 1 - 0.25. B at 0.25 doesn't
  // count as pressed, so the two ifs give 3 + 4. The crossed limits in clamp(5, 3, 1) must give 3,
  // not 1. The deadzone scales what is left beyond it and keeps the sign: (0.75 - 0.5) / (1 - 0.5)
  // = 0.5, hence -0.5.
  const Case cases[] = {{"", 0},
                        {" \t ", 0},
                        {"Button A", 1},
                        {"`Axis X+` | B", 0.5},
                        {"Button A & !B", 0.75},
                        {"B | Button A & `Axis X+`", 0.5},
                        {"Button A ^ B", 0.75},
                        {"1 - 2 - 3", -4},
                        {"2 * -3", -6},
                        {"1 + 2 * 3 > 6", 1},
                        {"+(1 + 2) * 3", 9},
                        {"8 / 4 / 2", 1},
                        {"1 / 0", 0},
                        {"1.5.7", 1.5},
                        {"not(B)", 0.75},
                        {"if(Button A, 3, 4) + if(B, 3, 4)", 7},
                        {"min(2, 1) + max(2, 3)", 4},
                        {"clamp(5, 3, 1)", 3},
                        {"abs(-2) + sqrt(9) + pow(2, 3)", 13},
                        {"sin(0) + cos(0) + tan(0)", 1},
                        {"deadzone(-0.75, 0.5)", -0.5},
                        {"`nobody knows`", 0}};
  for (const Case& c : cases) EXPECT_DOUBLE_EQ(Value(Parse(c.text)), c.expected) << c.text;
  EXPECT_EQ(Parse("Button A").Evaluate({}), 0);
  // B is used twice and listed once, at its first mention; sorted names would put "Axis X+" first.
  EXPECT_EQ(Parse("B | `Axis X+` & B").ReferencedInputs(),
            (std::vector<std::string>{"B", "Axis X+"}));
}

TEST_F(InputExpressions, SayWhatIsWrong) {
  struct Case {
    std::string text;
    const char* error;
  };
  // Numbers have no exponent, so "1e3" ends after the 1, and "!" only stands before a value, so "a
  // ! b" ends after the a. The two long rows must be refused by a limit on depth before recursion
  // uses up the stack.
  const Case cases[] = {
      {"1e3", "unexpected trailing input in expression"},
      {"a ! b", "unexpected trailing input in expression"},
      {"min(1)", "min takes 2 to 2 arguments"},
      {"toggle()", "toggle takes 1 to 2 arguments"},
      {"foo(1)", "unknown function 'foo'"},
      {"max(1, 2", "expected closing paren after max arguments"},
      {"(1 + 2", "expected closing paren"},
      {"1 +", "expected start of expression"},
      {"a $ b", "unexpected character '$' in expression"},
      {"`Button A", "unterminated ` in expression"},
      {std::string(100'000, '('), "expression has too many levels"},
      {std::string(100'000, '!') + "1", "expression has too many levels"},
  };
  for (const Case& c : cases) {
    // Starts from a working expression, so that IsEmpty below shows that a failed Parse clears the
    // old one.
    Expression expression = Parse("1");
    std::string error;
    EXPECT_FALSE(Expression::Parse(c.text, expression, error));
    EXPECT_EQ(error, c.error) << c.text.substr(0, 20);
    EXPECT_TRUE(expression.IsEmpty());
  }
  // Without brackets the sum still groups to the left, each "+1" taking all before it as its left
  // side, so its depth could grow to 100'000.
  std::string chain = "1";
  for (int i = 0; i < 100'000; ++i) chain += "+1";
  Expression expression;
  std::string error;
  EXPECT_FALSE(Expression::Parse(chain, expression, error)) << "grows without nesting";
}

// A script of moments: at each, how far A is pressed and what must come out.
TEST_F(InputExpressions, Remember) {
  struct Moment {
    f64 seconds, a, expected;
  };
  struct Case {
    const char* text;
    std::vector<Moment> moments;
  };
  // A button already down at the first look is no press, so the first toggle waits for second 2.
  // In the second, 0.6 clears and still counts as pressed, so the 1 at second 3 is no new press.
  // The tap at 1.2 uses up both presses; the one at 1.25 starts a new count. The second press of
  // the pulse moves its end from 2 to 3, while holding the button from 4 to 5 adds nothing. In
  // smooth, 2 is the time to rise and 1 the time to fall; the root of -1 must not stick.
  const Case cases[] = {
      {"toggle(`Button A`)", {{0, 1, 0}, {1, 0, 0}, {2, 1, 1}, {3, 1, 1}, {4, 0, 1}, {5, 1, 0}}},
      {"toggle(`Button A`, `Button A` = 0.6)", {{0, 0, 0}, {1, 1, 1}, {2, 0.6, 0}, {3, 1, 0}}},
      {"hold(`Button A`, 1)",
       {{4.99, 0, 0}, {5, 1, 0}, {5.9, 1, 0}, {6, 1, 1}, {7, 0, 0}, {7.5, 1, 0}}},
      {"tap(`Button A`, 0.3)",
       {{0, 0, 0},
        {1, 1, 0},
        {1.1, 0, 0},
        {1.2, 1, 1},
        {1.21, 0, 0},
        {1.25, 1, 0},
        {1.4, 0, 0},
        {2, 1, 0}}},
      {"tap(`Button A`, 1, 1)", {{0, 0, 0}, {1, 1, 1}}},
      {"pulse(`Button A`, 1)",
       {{0, 0, 0},
        {1, 1, 1},
        {1.2, 0, 1},
        {1.5, 1, 1},
        {2.9, 0, 1},
        {3, 0, 0},
        {4, 1, 1},
        {5, 1, 0}}},
      {"timer(2)", {{0, 0, 0}, {1, 0, 0.5}, {2.5, 0, 0.25}, {8, 0, 0}}},
      {"timer(0 - 1) + timer(0)", {{0, 0, 0}, {1, 0, 0}, {1.5, 0, 0}}},
      {"smooth(`Button A`, 2, 1)", {{0, 1, 0}, {1, 1, 0.5}, {9, 1, 1}, {9.25, 0, 0.75}}},
      {"smooth(`Button A`, 0)", {{0, 1, 1}, {1, 0, 0}}},
      {"smooth(sqrt(0 - `Button A`), 1)", {{0, 1, 0}, {1, 0, 0}}},
      {"if(`Button A`, 5, toggle(0.5))", {{0, 1, 5}, {1, 0, 0}}},
  };
  for (const Case& c : cases) {
    // One expression serves all moments of a case, because what toggle or hold remembers has to
    // last between evaluations. Each case parses its own, as its times start over.
    const Expression expression = Parse(c.text);
    for (const Moment& moment : c.moments) {
      g_now = 1'000'000'000'000 + std::llround(moment.seconds * 1e9);
      inputs["Button A"] = moment.a;
      EXPECT_NEAR(Value(expression), moment.expected, 1e-9) << c.text << " at " << moment.seconds;
    }
  }
}

}  // namespace
