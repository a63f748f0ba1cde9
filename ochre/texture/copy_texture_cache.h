// The framebuffer copies that draws may sample, and the memory they hold.
//
// A copy stays on the GPU. Its record in g_gxState, under the guest address it went to, makes a
// later texture bound to that address sample the copy instead of guest memory. All of it belongs to
// the decoding thread or to the thread that begins frames, with the GPU mutex.
#pragma once

#include <unordered_set>

#include "ochre/state/gx_state.h"

namespace ochre::gx {

// The copy that this texture object samples, marked as sampled; null: it reads guest memory.
const CopyTextureRef* find_copy_texture_for_texobj(const GXTexObj_& object);
bool copy_ref_matches_texobj(const CopyTextureRef& record, const GXTexObj_& object);
// Keeps a copy's texture from being drawn over while the frame that samples it is not encoded yet.
void mark_copy_texture_sampled(const void* destination, CopyTextureRef& record);

void evict_copy_texture(const void* destination);
void clear_copy_texture_cache();     // renderer end
void clear_display_copy_cache();     // the render targets changed
void enforce_copy_texture_budget();  // every frame begin

// Shows the display copy in g_gxState from now on.
void set_display_copy_present_source();

void forget_tracked_display_copies();  // display_copy.cpp

// --- Pool of textures for copies (texture_copy.cpp)
// --------------------------------------------------

void prune_copy_texture_pool(const void* destination);  // null: all
// Drops textures that nothing uses and that are older than `idleFrames`, except the newest `keep`.
u64 prune_copy_texture_pool_spares(u64 keep, u32 idleFrames);
// Bytes of pooled textures that are not in `counted` yet; adds them to it.
u64 copy_texture_pool_bytes(std::unordered_set<const gfx::TextureRef*>& counted);

}  // namespace ochre::gx
