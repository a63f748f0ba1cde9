// Until relocatable modules are bound: no module has a function anywhere.
#include "rso_modules.h"

bool KELVANE_RSO_TryInvoke(u32, CpuContext*) { return false; }
