// Guest actions that travel through the renderer's command stream, at their place among the draws.
#pragma once

namespace KelvaneGxStream {

// Registers the callback that carries them out. Once, before the renderer starts.
void Install();

}  // namespace KelvaneGxStream
