/*
 * Prints the fault as a single formatted line and flushes it at once, so that it precedes whatever
 * follows.
 */
#include "diagnostics/memory_error_log.h"

#include <cstdio>

void LogMemoryError(const char* tag, const char* where, const Memory::AccessViolation& violation) {
  std::fprintf(stderr, "[%s] %s: memory error at 0x%x (%s)\n", tag, where, violation.address,
               violation.reason.c_str());
  std::fflush(stderr);
}
