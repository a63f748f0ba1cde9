/*
 * Formats each message into a fixed buffer first, so that tag and text leave in one call.
 */
#include "ios/nand_log.h"

#include <cstdarg>
#include <cstdio>

namespace {

void Log(const char* tag, const char* format, va_list values) {
  char message[512];
  std::vsnprintf(message, sizeof message, format, values);
  std::fprintf(stderr, "[nand] %s: %s\n", tag, message);
}

}  // namespace

void LogNandError(const char* tag, const char* format, ...) {
  va_list values;
  va_start(values, format);
  // Log uses the list up; afterwards it is fit only for va_end.
  Log(tag, format, values);
  va_end(values);
}

void LogNandWarning(const char* tag, const char* format, ...) {
  va_list values;
  va_start(values, format);
  Log(tag, format, values);
  va_end(values);
}
