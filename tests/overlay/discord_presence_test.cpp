// Presence against a small chat program of the test.
#include "overlay/discord_presence.h"

#include <unistd.h>

#include <regex>
#include <thread>

#include "tests/overlay/chat_program.h"
#include "tests/support/temporary_folder.h"

namespace {

using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;

class Presence : public testing::Test {
 protected:
  // folder_ is built before this body runs. The variable has to be set before a test calls
  // Initialize.
  Presence() { setenv("XDG_RUNTIME_DIR", folder_.Path().c_str(), 1); }
  // Runs even when an ASSERT leaves the test early, and before folder_ is destroyed.
  ~Presence() override { DiscordPresence::Shutdown(); }

  std::filesystem::path Service(int number) {
    return folder_ / ("discord-ipc-" + std::to_string(number));
  }
  TemporaryFolder folder_;
};

// The activity alone; the message around it is always the same.
std::string ActivityIn(const Frame& frame) {
  EXPECT_EQ(frame.opcode, 1u);
  const std::string head = R"({"cmd":"SET_ACTIVITY","nonce":"oxbarrow","args":{"pid":)" +
                           std::to_string(getpid()) + R"(,"activity":)";
  if (!frame.text.starts_with(head) || !frame.text.ends_with("}}")) return "not: " + frame.text;
  // The 2 are the closing "}}" of the arguments and the message. The start is then masked, since
  // it depends on the clock: 1 and nine more digits become NOW, while a short number such as 1234
  // would stay.
  const std::string activity = frame.text.substr(head.size(), frame.text.size() - head.size() - 2);
  return std::regex_replace(activity, std::regex("\"start\":1[0-9]{9}"), "\"start\":NOW");
}

TEST_F(Presence, AnnouncesTheProgramAndThenTheGame) {
  const std::string program =
      R"({"details":"Drifmoor","timestamps":{"start":NOW},"instance":false})";
  // Only number 3 exists in the folder, so the search must not stop at 0.
  ChatProgram chat(Service(3));
  DiscordPresence::Initialize("1234", "Drifmoor");
  EXPECT_EQ(chat.Greet(), R"({"v":1,"client_id":"1234"})");
  EXPECT_EQ(ActivityIn(chat.Hear()), program);

  DiscordPresence::SetActivity({.details = "not yet"});  // the game hasn't introduced itself
  // A letter, no digits at all and 33 digits: none of them may cause a new call or a message, so
  // the wait below ends with the 99 of an empty Frame.
  DiscordPresence::SetClient("12a");
  DiscordPresence::SetClient("");
  DiscordPresence::SetClient(std::string(33, '1'));
  EXPECT_EQ(chat.Hear(100ms).opcode, 99u);

  DiscordPresence::SetClient("77");
  EXPECT_EQ(chat.Greet(), R"({"v":1,"client_id":"77"})");
  EXPECT_EQ(ActivityIn(chat.Hear()), program);
  // The same client again keeps the connection; a second call would show within the 100 ms.
  DiscordPresence::SetClient("77");
  EXPECT_FALSE(chat.IsCalled(100ms));

  // Unset fields leave no trace in the JSON, and a party size without a maximum drops the whole
  // party. Of the odd characters, \x01 is escaped, while \x7F and the UTF-8 bytes pass unchanged.
  const struct {
    DiscordPresence::Activity activity;
    const char* json;
  } cases[] = {
      {{}, R"({"instance":false})"},
      {{.details = "a\"\\\t\x01\x7F\xC3\xA4", .state = "s", .party_size = 4},
       "{\"details\":\"a\\\"\\\\\\t\\u0001\x7F\xC3\xA4\",\"state\":\"s\",\"instance\":false}"},
      {{.large_text = "l", .small_image = "i", .end = 5, .party_size = 2, .party_max = 4},
       R"({"assets":{"large_text":"l","small_image":"i"},"timestamps":{"end":5},"party":{"size":[2,4]},"instance":false})"},
  };
  for (const auto& [activity, json] : cases) {
    DiscordPresence::SetActivity(activity);
    EXPECT_EQ(ActivityIn(chat.Hear()), json);
  }

  // Goes back to the client and the activity given to Initialize, over a new connection.
  DiscordPresence::Reset();
  EXPECT_EQ(chat.Greet(), R"({"v":1,"client_id":"1234"})");
  EXPECT_EQ(ActivityIn(chat.Hear()), program);
}

// A chat program that hangs, answers nonsense, or ends, at any point of the conversation.
TEST_F(Presence, NeverHoldsTheGameUp) {
  ChatProgram chat(Service(0));
  const auto timed = [](auto&& action) {
    const auto start = Clock::now();
    action();
    return Clock::now() - start;
  };
  // Says nothing at all.
  EXPECT_LT(timed([] { DiscordPresence::Initialize("1", "x"); }), 300ms);
  ASSERT_TRUE(chat.IsCalled());
  chat.Hear();
  EXPECT_LT(timed([] { DiscordPresence::SetClient("2"); }), 300ms);
  EXPECT_EQ(chat.Hear(3s).opcode, 99u);  // hung up after a second
  EXPECT_FALSE(chat.IsCalled(300ms));    // the news of the same second are lost

  // Answers nonsense.
  for (const auto& [reply, opcode] : {std::pair{"{\"evt\":\"ERROR\"}", 1u}, {kReady, 2u}}) {
    // A second has to pass after the last attempt, or no new call is made, as the check above
    // shows. The first reply has the right opcode with the wrong event, the second the right event
    // with opcode 2; both must end in a hang-up.
    std::this_thread::sleep_for(1100ms);
    DiscordPresence::SetActivity({.details = "again"});
    ASSERT_TRUE(chat.IsCalled());
    chat.Hear();
    chat.Say(reply, opcode);
    EXPECT_EQ(chat.Hear(3s).opcode, 99u);
  }

  // Greets, and then never reads again.
  std::this_thread::sleep_for(1100ms);
  // These 524288 bytes are more than a socket usually buffers, so the message can't go out whole
  // while nobody reads.
  DiscordPresence::SetActivity({.details = std::string(1 << 19, 'x')});
  // The client set while nobody answered was kept for this later call.
  EXPECT_EQ(chat.Greet(), R"({"v":1,"client_id":"2"})");
  EXPECT_LT(timed([] { DiscordPresence::SetActivity({.details = "more"}); }), 300ms);
  EXPECT_LT(timed([] { DiscordPresence::Shutdown(); }), 500ms);
}

}  // namespace
