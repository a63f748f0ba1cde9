#include "platform/file_manager.h"

#include <SDL3/SDL_misc.h>
#include <dbus/dbus.h>

#include <cctype>
#include <memory>
#include <string>
#include <string_view>

#include "platform/types.h"

namespace platform {
namespace {

std::string FileUrl(const std::filesystem::path& path) {
  constexpr char kDigits[] = "0123456789ABCDEF";
  std::string url = "file://";
  for (const char letter : path.string()) {
    const u8 byte = static_cast<u8>(letter);
    if (std::isalnum(byte) || std::string_view("/-._~").find(letter) != std::string_view::npos) {
      url += letter;
    } else {
      url += {'%', kDigits[byte >> 4], kDigits[byte & 15]};
    }
  }
  return url;
}

struct ConnectionCloser {
  void operator()(DBusConnection* bus) const {
    dbus_connection_close(bus);
    dbus_connection_unref(bus);
  }
};
struct MessageDeleter {
  void operator()(DBusMessage* message) const { dbus_message_unref(message); }
};

bool SelectFile(const std::string& url) {
  constexpr int kAnswerMilliseconds = 5000;
  const std::unique_ptr<DBusConnection, ConnectionCloser> bus(
      dbus_bus_get_private(DBUS_BUS_SESSION, nullptr));
  if (!bus) return false;
  dbus_connection_set_exit_on_disconnect(bus.get(), false);
  using Message = std::unique_ptr<DBusMessage, MessageDeleter>;
  const Message question(dbus_message_new_method_call("org.freedesktop.FileManager1",
                                                      "/org/freedesktop/FileManager1",
                                                      "org.freedesktop.FileManager1", "ShowItems"));
  const char* text = url.c_str();
  const char* const* files = &text;
  const char* startupId = "";
  dbus_message_append_args(question.get(), DBUS_TYPE_ARRAY, DBUS_TYPE_STRING, &files, 1,
                           DBUS_TYPE_STRING, &startupId, DBUS_TYPE_INVALID);
  return Message(dbus_connection_send_with_reply_and_block(
             bus.get(), question.get(), kAnswerMilliseconds, nullptr)) != nullptr;
}

}  // namespace

void ShowInFileManager(const std::filesystem::path& file) {
  if (!SelectFile(FileUrl(file))) SDL_OpenURL(FileUrl(file.parent_path()).c_str());
}

}  // namespace platform
