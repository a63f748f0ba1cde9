// Texture and palette objects, and how they reach the texture maps.
#pragma once

#include "gx/gx_objects.h"

extern "C" {

// ---- Texture objects. `data` is read when a draw samples it. ----
void GXInitTexObj(GXTexObj* object, const void* data, u16 width, u16 height, GXTexFmt format,
                  GXTexWrapMode wrapS, GXTexWrapMode wrapT, bool mipmap);
void GXInitTexObjCI(GXTexObj* object, const void* data, u16 width, u16 height, GXTexFmt format,
                    GXTexWrapMode wrapS, GXTexWrapMode wrapT, bool mipmap, u32 tlutName);
void GXInitTexObjLOD(GXTexObj* object, GXTexFilter minFilter, GXTexFilter magFilter, f32 minLod,
                     f32 maxLod, f32 lodBias, bool biasClamp, bool edgeLod, GXAnisotropy maxAniso);
void GXInitTexObjData(GXTexObj* object, const void* data);
void GXInitTexObjWrapMode(GXTexObj* object, GXTexWrapMode wrapS, GXTexWrapMode wrapT);
void GXInitTexObjTlut(GXTexObj* object, u32 tlutName);
void GXInitTexObjFilter(GXTexObj* object, GXTexFilter minFilter, GXTexFilter magFilter);
void GXInitTexObjMaxLOD(GXTexObj* object, f32 maxLod);
void GXInitTexObjMinLOD(GXTexObj* object, f32 minLod);
void GXInitTexObjLODBias(GXTexObj* object, f32 lodBias);
void GXInitTexObjBiasClamp(GXTexObj* object, bool biasClamp);
void GXInitTexObjEdgeLOD(GXTexObj* object, bool edgeLod);
void GXInitTexObjMaxAniso(GXTexObj* object, GXAnisotropy maxAniso);
void GXInitTexObjUserData(GXTexObj* object, void* userData);
void GXDestroyTexObj(GXTexObj* object);

void* GXGetTexObjUserData(const GXTexObj* object);
void* GXGetTexObjData(const GXTexObj* object);
u16 GXGetTexObjWidth(const GXTexObj* object);
u16 GXGetTexObjHeight(const GXTexObj* object);
GXTexFmt GXGetTexObjFmt(const GXTexObj* object);
GXTexWrapMode GXGetTexObjWrapS(const GXTexObj* object);
GXTexWrapMode GXGetTexObjWrapT(const GXTexObj* object);
bool GXGetTexObjMipMap(const GXTexObj* object);
u32 GXGetTexObjTlut(const GXTexObj* object);

void GXLoadTexObj(GXTexObj* object, GXTexMapID map);
// Bytes of the texels in guest memory; `maxLod` counts only with mipmaps.
u32 GXGetTexBufferSize(u16 width, u16 height, u32 format, bool mipmap, u8 maxLod);

// ---- Palettes ----
// Equal contents at the same place keep their identity, so this may be called each frame.
void GXInitTlutObj(GXTlutObj* object, const void* data, GXTlutFmt format, u16 count);
void GXInitTlutObjData(GXTlutObj* object, const void* data);
void GXLoadTlut(GXTlutObj* object, u32 name);
void GXDestroyTlutObj(GXTlutObj* object);

// ---- Guest memory, bound without an object. Takes effect after every earlier command. Maps above
// 7 throw std::out_of_range. ---- `flags`: kTexObjMipmapped.
void GXBindRawTextureMemory(u32 map, const void* data, u32 width, u32 height, u32 format, u8 flags);
// `version` changes whenever the entries may have.
void GXBindRawTexturePalette(u32 map, const void* data, u32 format, u16 count, u64 version);

// ---- Caches ----
void GXInvalidateTexAll();
void GXDestroyCopyTex(const void* destination);  // forgets the framebuffer copies made there

// ---- Size by which texture coordinates are scaled; normally the texture's ----
void GXSetTexCoordScaleManually(GXTexCoordID coord, bool enable, u16 scaleS, u16 scaleT);
void GXSetTexCoordCylWrap(GXTexCoordID coord, bool wrapS, bool wrapT);
void GXSetTexCoordBias(GXTexCoordID coord, bool biasS, bool biasT);

}  // extern "C"
