// Makes std::cerr hand on whole lines.
#pragma once

// Without it every << is a write of its own, and lines of different threads come out mixed.
void InstallLineBufferedStderr();
