// Until input is built: no remote ever comes or goes.
#include "input/event_service.h"

void KelvaneInputServiceEvents() {}
