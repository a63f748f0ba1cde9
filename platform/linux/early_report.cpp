#include "platform/early_report.h"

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

void EndProcessEarly(int code) { _exit(code); }
