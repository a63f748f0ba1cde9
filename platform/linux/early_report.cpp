#include "platform/early_report.h"

#include <SDL3/SDL_messagebox.h>
#include <unistd.h>

void WriteStdErrEarly(const char* text) {
  unsigned long length = 0;
  while (text[length] != '\0') ++length;
  while (length > 0) {
    const long written = write(STDERR_FILENO, text, length);
    if (written <= 0) return;
    text += written;
    length -= static_cast<unsigned long>(written);
  }
}

// SDL is compiled for any 64-bit processor. The box can't belong to a second start of the program,
// as other boxes do: that one would end here, too.
void ShowErrorBoxEarly(const char* caption, const char* text) {
  SDL_ShowSimpleMessageBox(SDL_MESSAGEBOX_ERROR, caption, text, nullptr);
}

void EndProcessEarly(int code) { _exit(code); }
