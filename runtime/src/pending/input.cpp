// Until input is built: no remote ever comes or goes.
#include "input/event_service.h"
#include "input/wii_remote_input.h"

void KelvaneInputServiceEvents() {}
void WiiRemoteInput::ConfigureSdlHints(bool) {}
