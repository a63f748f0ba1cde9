// A display without a screen, for windows that only the test sees.
#pragma once

namespace test {

// Starts the display on the first call and points this process to it. It ends with the process.
void UseVirtualDisplay();

}  // namespace test
