// The native call stack as text, with the guest functions in it by name.
#pragma once

#include <string>

// One line a call, the most recent first. Translated functions show their guest address. Inside a
// handler it is the stack that threw the exception, since the handler's own says nothing.
std::string FormatHostStackTrace();

// The same for return addresses of another process of this program, which must still live.
std::string FormatHostStackTraceOf(int process, void* const* addresses, int count);

// Prints the trace to standard error; does nothing while another thread prints one.
void DumpHostStackTrace();
