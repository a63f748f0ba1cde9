// The native call stack as text, with the guest functions in it by name.
#pragma once

#include <string>

// One line a call, the most recent first. Translated functions show their guest address. Inside a
// handler it is the stack that threw the exception, since the handler's own says nothing.
std::string FormatHostStackTrace();

// Prints the trace to standard error; does nothing while another thread prints one.
void DumpHostStackTrace();
