/*
 * Turns the host's socket errors into the console's codes by a table, with -1 for those it doesn't
 * list, and prints network failures to stderr.
 */
#include "network/console_errors.h"

#include <cerrno>
#include <cstdarg>
#include <cstdio>

namespace NetworkHle {
namespace {

struct ErrorCode {
  int error;
  s32 code;
};
constexpr ErrorCode kErrorCodes[] = {
    {EACCES, -2},        {EADDRINUSE, -3},    {EALREADY, -7},    {ENOTSOCK, kBadSocket},
    {EBADF, kBadSocket}, {ECONNREFUSED, -14}, {ECONNRESET, -15}, {EPIPE, -15},
    {EHOSTUNREACH, -23}, {EINPROGRESS, -26},  {EISCONN, -30},    {ENETRESET, -39},
    {ENETUNREACH, -40},  {ENOBUFS, -49},      {ENOTCONN, -56},
};

}  // namespace

s32 TranslateSocketError(int error, bool transfer) {
  // Handled before the table because the answer depends on the call: outside a transfer it equals
  // that for EINPROGRESS.
  if (error == EAGAIN || error == EWOULDBLOCK) return transfer ? -6 : -26;
  for (const ErrorCode& known : kErrorCodes) {
    if (known.error == error) return known.code;
  }
  return -1;
}

void NetFail(const char* format, ...) {
  char message[512];
  va_list values;
  va_start(values, format);
  const int length = std::vsnprintf(message, sizeof message, format, values);
  va_end(values);
  // A negative length means that formatting failed, so the buffer isn't printed. Longer text is
  // cut.
  if (length >= 0) std::fprintf(stderr, "[net] %s\n", message);
}

}  // namespace NetworkHle
