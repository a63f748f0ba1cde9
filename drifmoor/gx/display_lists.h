// Display lists that the game records: until the end of one, its stores to the write-gather pipe go
// into guest memory instead of being drawn.
#pragma once

// The library starts anew.
void ForgetDisplayList();
