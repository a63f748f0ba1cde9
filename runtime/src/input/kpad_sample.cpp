/*
 * Turns a remote's kind into a text for display; None and values outside the enumeration share the
 * default text.
 */
#include "input/kpad_sample.h"

namespace WiiRemoteInput {

const char* KindLabel(Kind kind) {
  switch (kind) {
    case Kind::WiiRemote: return "Wii Remote";
    case Kind::WiiRemoteNunchuk: return "Wii Remote + Nunchuk";
    case Kind::WiiRemoteClassic: return "Wii Remote + Classic Controller";
    case Kind::WiiUPro: return "Wii U Pro Controller";
    default: return "Not a Wii controller";
  }
}

}  // namespace WiiRemoteInput
