// The code of the rest of the game, which nobody may touch.
#pragma once

// Fills main memory with ordinary instructions wherever the game owns no data. Once, before it
// stores anything.
void LoadOtherCode();
