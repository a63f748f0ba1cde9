// Decodes textures of the format CMPR on the GPU, to the same bits as the processor.
//
// An eighth of the bytes then travels to the graphics card, and the game's thread decodes nothing.
// Without a graphics card the processor would do the card's part too, and slower: there this is
// off. Decoding thread with the GPU mutex, unless a line says otherwise.
#pragma once

#include <webgpu/webgpu_cpp.h>

#include "ochre/texture/byte_buffer.h"
#include "ochre/texture/texture_ref.h"

namespace ochre::gfx::tex_cmpr_decode {

void initialize();  // renderer start, with the device
void prepare();     // any thread: compiles what the first use would
void shutdown();

void set_enabled(bool enabled);  // any thread; the player's choice
bool enabled();                  // whether new textures are to be decoded here

// What a texture must allow besides being sampled.
inline constexpr wgpu::TextureUsage kTargetUsage =
    wgpu::TextureUsage::CopySrc | wgpu::TextureUsage::StorageBinding;

// Fills all levels of an RGBA8 texture before the open pass draws. False: no pass is open, or there
// is too little data; nothing happens then.
bool queue(const TexturePtr& texture, ArrayRef<u8> data);

// With OXBARROW_OCHRE_CMPR_GPU_VERIFY set, the first textures are decoded by the processor too, and
// this tells whether they were equal. After each submission; encoding thread.
void complete_verifications();

}  // namespace ochre::gfx::tex_cmpr_decode
