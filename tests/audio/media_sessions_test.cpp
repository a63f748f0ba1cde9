// Against a session bus of its own, with a player that says what it is told to.
#include "platform/media_sessions.h"

#include <dbus/dbus.h>
#include <gtest/gtest.h>
#include <signal.h>
#include <sys/wait.h>
#include <unistd.h>

#include <atomic>
#include <cstdlib>
#include <cstring>
#include <optional>
#include <thread>

namespace {

// Starts a dbus-daemon as a child process and points this process at it through the environment.
// Stays without effect on the environment if the daemon prints no address.
class PrivateBus {
 public:
  PrivateBus() {
    int output[2];
    if (pipe(output) != 0) return;
    process_ = fork();
    if (process_ == 0) {
      // The daemon prints its address to standard output, which is now the pipe.
      dup2(output[1], STDOUT_FILENO);
      execlp("dbus-daemon", "dbus-daemon", "--session", "--nofork", "--print-address", nullptr);
      // Reached when the daemon couldn't be started. The child must not return into the test
      // program it was forked from.
      _exit(1);
    }
    // While this process held the writing end, a child that ends without printing would leave the
    // read below waiting forever.
    close(output[1]);
    char address[256] = {};
    if (read(output[0], address, sizeof address - 1) > 0) {
      *std::strchr(address, '\n') = 0;
      setenv("DBUS_SESSION_BUS_ADDRESS", address, 1);
      works = true;
    }
    close(output[0]);
  }
  ~PrivateBus() {
    kill(process_, SIGTERM);
    waitpid(process_, nullptr, 0);
  }

  bool works = false;

 private:
  pid_t process_ = -1;
};

class Player {
 public:
  // Returns once the name has been requested, so that a question asked right afterwards finds the
  // player.
  Player() : thread_([this] { Run(); }) {
    while (!ready_) std::this_thread::yield();
  }
  ~Player() {
    stop_ = true;
    thread_.join();
  }
  // Read by the player's thread at each question; string literals live long enough for that.
  std::atomic<const char*> status{"Stopped"};

 private:
  void Run() {
    // A private connection may be closed at the end, a shared one may not.
    DBusConnection* bus = dbus_bus_get_private(DBUS_BUS_SESSION, nullptr);
    // Otherwise libdbus would end the whole test program when the bus goes away.
    dbus_connection_set_exit_on_disconnect(bus, FALSE);
    dbus_bus_request_name(bus, "org.mpris.MediaPlayer2.test", 0, nullptr);
    ready_ = true;
    while (!stop_) {
      // Waits 10 ms at most, so that stop_ is noticed soon.
      dbus_connection_read_write(bus, 10);
      DBusMessage* question = dbus_connection_pop_message(bus);
      if (!question) continue;
      if (dbus_message_is_method_call(question, DBUS_INTERFACE_PROPERTIES, "Get"))
        Answer(bus, question);
      dbus_message_unref(question);
    }
    dbus_connection_close(bus);
    dbus_connection_unref(bus);
  }
  // Sends the status as a string within a variant, which is how the Properties interface returns
  // values. The property asked for isn't looked at.
  void Answer(DBusConnection* bus, DBusMessage* question) {
    DBusMessage* answer = dbus_message_new_method_return(question);
    DBusMessageIter value, text;
    // libdbus wants the address of a plain pointer, so the atomic is copied first.
    const char* now = status;
    dbus_message_iter_init_append(answer, &value);
    dbus_message_iter_open_container(&value, DBUS_TYPE_VARIANT, "s", &text);
    dbus_message_iter_append_basic(&text, DBUS_TYPE_STRING, &now);
    dbus_message_iter_close_container(&value, &text);
    dbus_connection_send(bus, answer, nullptr);
    dbus_connection_flush(bus);
    dbus_message_unref(answer);
  }

  std::atomic<bool> ready_{false}, stop_{false};
  // Declared last: the thread starts in the constructor and uses the members above.
  std::thread thread_;
};

TEST(MediaSessions, SeesWhetherAPlayerPlays) {
  // Needed before the first connection, as two threads use libdbus here.
  dbus_threads_init_default();
  std::optional<PrivateBus> bus(std::in_place);
  if (!bus->works) GTEST_SKIP() << "no dbus-daemon here";
  platform::MediaSessions sessions;
  EXPECT_FALSE(sessions.AnyPlaying());
  {
    Player player;
    EXPECT_FALSE(sessions.AnyPlaying());
    player.status = "Playing";
    EXPECT_TRUE(sessions.AnyPlaying());
    player.status = "Paused";
    EXPECT_FALSE(sessions.AnyPlaying());
  }
  // Waits for the daemon's end. The variable still names its address, where a new MediaSessions
  // now finds nobody.
  bus.reset();
  EXPECT_FALSE(sessions.AnyPlaying());
  EXPECT_THROW(platform::MediaSessions(), std::runtime_error);
}

}  // namespace
