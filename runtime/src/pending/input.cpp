// Until input is built: no remote ever comes or goes.
#include "input/event_service.h"
#include "input/input_latency.h"
#include "input/keyboard_mouse.h"
#include "input/wii_remote_input.h"
#include "platform/precise_sleep.h"

void KelvaneInputServiceEvents() {}
void WiiRemoteInput::ConfigureSdlHints(bool) {}

// The callers still get a real steady clock here, so the difference between two readings stays
// meaningful.
s64 KelvaneInputLatency::NowNanos() { return platform::SteadyNanos(); }
void KelvaneInputLatency::SetDecodingSubmitTime(s64) {}
// Stays 0, since the setter above drops the time that it is given.
s64 KelvaneInputLatency::DecodingSubmitTime() { return 0; }
void KelvaneInputLatency::NoteXfbCopy() {}
void KelvaneInputLatency::NoteHandoff() {}

void KelvaneKeyboardMouseHandleEvent(const SDL_Event&) {}
void KelvaneMouseLook::ServiceHost() {}
