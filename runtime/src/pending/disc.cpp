// Until relocatable modules are bound: no module has a function anywhere.
#include "disc/file_system_table.h"
#include "rso_modules.h"

bool KELVANE_RSO_TryInvoke(u32, CpuContext*) { return false; }

// No disc: the game sees an empty table.
void KelvanePublishDvdFst() {}
