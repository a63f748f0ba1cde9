// Whether other programs play music or films, as the desktop's media keys know it.
#pragma once

#include <memory>

namespace platform {

class MediaSessions {
 public:
  // Throws std::runtime_error when this desktop has no such service.
  MediaSessions();
  ~MediaSessions();
  MediaSessions(const MediaSessions&) = delete;
  MediaSessions& operator=(const MediaSessions&) = delete;

  // Asks every player. One that doesn't answer within 100 ms counts as silent.
  bool AnyPlaying();

 private:
  struct Connection;
  std::unique_ptr<Connection> connection_;
};

}  // namespace platform
