// Stands in for the generated descriptors where a program has none, such as a test. It lies in an
// archive: a generated unit that defines these names keeps it out of the link.
#include "rso_modules.h"

const KelvaneRsoModule* const g_kelvaneRuntimeRsoModules[] = {nullptr};
const u64 g_kelvaneRuntimeRsoModuleCount = 0;
