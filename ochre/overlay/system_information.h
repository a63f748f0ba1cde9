// Tells the log, once at start, what machine this is.
#pragma once

namespace ochre {

void log_system_information();  // after the device exists

}  // namespace ochre
