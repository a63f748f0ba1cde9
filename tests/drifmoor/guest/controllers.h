// What the player holds.
#pragma once

// Looks at the first pad and the first remote, and reports what is there.
void AskForControllers();
