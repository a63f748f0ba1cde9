/*
 * Checks which messages reach the host's callback, that a fatal one ends the process, and how
 * enumerations are formatted. A report goes through the global g_config, which holds both level
 * and callback. The tests that change it put the defaults back, or later ones would log through
 * their settings.
 */
#include "ochre/core/log.h"

#include <gtest/gtest.h>

#include <string>
#include <vector>

#include "ochre/core/config.h"
#include "ochre/core/gx_names.h"

namespace {

constexpr ochre::Module Log{"ochre::test"};
std::vector<std::string> g_lines;

void Collect(u32 level, const char* module, const char* text, u32 length) {
  // The text comes with its length, so the string is built from both.
  g_lines.push_back(std::to_string(level) + " " + module + " " + std::string(text, length));
}

TEST(Log, HostGetsWhatItWants) {
  ochre::g_config.logCallback = Collect;
  ochre::g_config.logLevel = OCHRE_LOG_WARNING;
  Log.report(OCHRE_LOG_INFO, "not {}", "this");
  Log.report(OCHRE_LOG_ERROR, "but {}", 7);
  EXPECT_EQ(g_lines, (std::vector<std::string>{"3 ochre::test but 7"}));
  ochre::g_config = {};
}

TEST(Log, FatalIsToldWhateverTheLevelAndEndsTheProcess) {
  ochre::g_config.logLevel = 9;
  // The call runs in a child process, which is the one that dies.
  EXPECT_DEATH(Log.fatal("no {}", "way"), "\\[fatal\\] \\[ochre::test\\] no way");
  ochre::g_config = {};
}

TEST(Log, NamesEnumerations) {
  struct Case {
    std::string text;
    const char* expected;
  };
  // A value without a name prints its number or "unknown", widths apply to the whole name, and
  // names that share a value are joined by a bar.
  const Case cases[] = {{fmt::format("{}", OchreLogLevel{7}), "unknown"},
                        {fmt::format("{:>8}", OCHRE_LOG_INFO), "    info"},
                        {fmt::format("{}", GXAttr{26}), "GXAttr(26)"},
                        {fmt::format("{}", GX_VA_POS), "GX_VA_POS"},
                        {fmt::format("{}", GXChannelID{255}), "GX_COLOR_NULL"},
                        {fmt::format("{:<10}|", GXAttrType{0}), "GX_NONE   |"},
                        {fmt::format("{}", GXCompType{4}), "GX_F32|GX_RGBA6"},
                        {fmt::format("{}", GXCompCnt{2}), "GX_NRM_NBT3"}};
  for (const Case& c : cases) EXPECT_EQ(c.text, c.expected);
}

}  // namespace
