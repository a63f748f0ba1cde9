// Players offer themselves on the session bus under names with a common beginning.
#include "platform/media_sessions.h"

#include <dbus/dbus.h>

#include <stdexcept>
#include <string_view>
#include <vector>

namespace platform {

namespace {

constexpr std::string_view kPlayerPrefix = "org.mpris.MediaPlayer2.";
constexpr int kAnswerMilliseconds = 100;

struct MessageDeleter {
  void operator()(DBusMessage* message) const { dbus_message_unref(message); }
};
using Message = std::unique_ptr<DBusMessage, MessageDeleter>;

}  // namespace

struct MediaSessions::Connection {
  DBusConnection* bus;

  ~Connection() {
    dbus_connection_close(bus);
    dbus_connection_unref(bus);
  }
  // Null when there is no answer.
  Message Ask(const Message& question) const {
    return Message(dbus_connection_send_with_reply_and_block(bus, question.get(),
                                                             kAnswerMilliseconds, nullptr));
  }
  std::vector<std::string> Players() const {
    const Message answer = Ask(Message(dbus_message_new_method_call(
        DBUS_SERVICE_DBUS, DBUS_PATH_DBUS, DBUS_INTERFACE_DBUS, "ListNames")));
    char** names = nullptr;
    int count = 0;
    if (!answer || !dbus_message_get_args(answer.get(), nullptr, DBUS_TYPE_ARRAY, DBUS_TYPE_STRING,
                                          &names, &count, DBUS_TYPE_INVALID)) {
      return {};
    }
    std::vector<std::string> players;
    for (int i = 0; i < count; ++i) {
      if (std::string_view(names[i]).starts_with(kPlayerPrefix)) players.emplace_back(names[i]);
    }
    dbus_free_string_array(names);
    return players;
  }
  bool Plays(const std::string& player) const {
    const Message question(dbus_message_new_method_call(player.c_str(), "/org/mpris/MediaPlayer2",
                                                        DBUS_INTERFACE_PROPERTIES, "Get"));
    const char* interface = "org.mpris.MediaPlayer2.Player";
    const char* property = "PlaybackStatus";
    dbus_message_append_args(question.get(), DBUS_TYPE_STRING, &interface, DBUS_TYPE_STRING,
                             &property, DBUS_TYPE_INVALID);
    const Message answer = Ask(question);
    DBusMessageIter value, text;
    if (!answer || !dbus_message_iter_init(answer.get(), &value) ||
        dbus_message_iter_get_arg_type(&value) != DBUS_TYPE_VARIANT) {
      return false;
    }
    dbus_message_iter_recurse(&value, &text);
    if (dbus_message_iter_get_arg_type(&text) != DBUS_TYPE_STRING) return false;
    const char* status = nullptr;
    dbus_message_iter_get_basic(&text, &status);
    return std::string_view(status) == "Playing";
  }
};

MediaSessions::MediaSessions() {
  dbus_threads_init_default();
  DBusError error = DBUS_ERROR_INIT;
  DBusConnection* bus = dbus_bus_get_private(DBUS_BUS_SESSION, &error);
  if (!bus) {
    const std::string reason = error.message;
    dbus_error_free(&error);
    throw std::runtime_error(reason);
  }
  // The library's default is to end the whole program together with the session bus.
  dbus_connection_set_exit_on_disconnect(bus, FALSE);
  connection_ = std::make_unique<Connection>(bus);
}

MediaSessions::~MediaSessions() = default;

bool MediaSessions::AnyPlaying() {
  // Nobody else reads this connection: take in what the bus announces, or it would pile up.
  dbus_connection_read_write(connection_->bus, 0);
  while (dbus_connection_dispatch(connection_->bus) == DBUS_DISPATCH_DATA_REMAINS) continue;
  for (const std::string& player : connection_->Players()) {
    if (connection_->Plays(player)) return true;
  }
  return false;
}

}  // namespace platform
