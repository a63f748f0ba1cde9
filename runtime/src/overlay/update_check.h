// Looks for a newer release in the background.
#pragma once

namespace UpdateCheck {

// Once per process; does nothing when the player has switched it off.
void Start();

}  // namespace UpdateCheck
