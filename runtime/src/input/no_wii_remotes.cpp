// Stands in until remotes are read through SDL: none is ever connected.
#include "input/wii_remote_input.h"

namespace WiiRemoteInput {

void ConfigureSdlHints(bool) {}
Kind EffectiveKind(u32) { return Kind::None; }

}  // namespace WiiRemoteInput
