// Until the renderer is linked into the runtime: no command is on its way.
#include "ochre.h"

[[gnu::weak]] void ochre_stream_flush() {}
