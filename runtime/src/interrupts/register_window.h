// Leads each access to a hardware register to the device that owns it.
#pragma once

// Once, on the main thread, before guest memory is laid out; until then it has no registers.
void InstallRegisterWindow();
