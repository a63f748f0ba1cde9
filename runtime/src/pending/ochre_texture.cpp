// Until the renderer decodes compressed textures on the GPU: there is nothing to switch. Weak, so
// that the real switch takes its place by itself.
#include "ochre.h"

[[gnu::weak]] void ochre_set_gpu_cmpr_decode(bool) {}
