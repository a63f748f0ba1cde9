// Lines about the console's files and devices: "[nand] <tag>: <message>" on standard error. The
// message says itself whether it is an error; one longer than 511 bytes is cut.
#pragma once

[[gnu::format(printf, 2, 3)]] void LogNandError(const char* tag, const char* format, ...);
[[gnu::format(printf, 2, 3)]] void LogNandWarning(const char* tag, const char* format, ...);
