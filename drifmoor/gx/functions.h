// The graphics library, as the game's code calls it: integers, floats and guest addresses in the
// console's own order. Plain conversions stand in functions.txt instead.
//
// Threads: main thread.
#pragma once

#include "bridge/display_list_calls.h"
#include "drifmoor/gx/guest_values.h"
#include "gx/gx_control.h"
#include "gx/gx_copy.h"
#include "gx/gx_pixel.h"
#include "gx/gx_tev.h"
#include "gx/gx_texture.h"
#include "platform/types.h"

extern "C" {

// Both comparisons are joined by `op`. The definition also calls GxStream::KeepAlphaCompare, so
// this is more than a plain conversion.
void GX__SetAlphaCompare_80172088(u32 first, u32 firstReference, u32 op, u32 second,
                                  u32 secondReference);

// ---- Texture combiner. Stages, registers and selectors out of range are reported and ignored.
void GX__SetNumTevStages_801722a8(u32 count);
// A preset for a stage's inputs and operations; later calls for the same stage replace parts of
// it.
void GX__SetTevOp_80171c4c(u32 stage, u32 mode);
// 0xFF for `coord` or `map` means none.
void GX__SetTevOrder_8017214c(u32 stage, u32 coord, u32 map, u32 channel);
// The stage blends a to b by c and adds d. With a and d zero, b the texture and c the vertex
// colour, the result is their product.
void GX__SetTevColorIn_80171ce0(u32 stage, u32 a, u32 b, u32 c, u32 d);
void GX__SetTevAlphaIn_80171d20(u32 stage, u32 a, u32 b, u32 c, u32 d);
// With `clamp` the result is held to 0 to 255; without it, it may be negative or larger for a
// later stage to use.
void GX__SetTevColorOp_80171d60(u32 stage, u32 op, u32 bias, u32 scale, u32 clamp, u32 out);
void GX__SetTevAlphaOp_80171db8(u32 stage, u32 op, u32 bias, u32 scale, u32 clamp, u32 out);
// `color` is the address of one RGBA word: 0xFF8000FF is red 255, green 128, blue 0, alpha 255.
void GX__SetTevColor_80171e10(u32 tevRegister, u32 color);
// Here `color` is the address of four s16, 8 bytes in all, so components may be negative or above
// 255.
void GX__SetTevColorS10_80171e70(u32 tevRegister, u32 color);
// Four bytes at `color`, as for SetTevColor; a stage sees them through the two selectors below.
void GX__SetTevKColor_80171ed4(u32 konstant, u32 color);
void GX__SetTevKColorSel_80171f30(u32 stage, u32 selector);
void GX__SetTevKAlphaSel_80171f80(u32 stage, u32 selector);
// Stages refer to a table by number, so a change here reaches each stage that uses it.
void GX__SetTevSwapModeTable_8017200c(u32 table, u32 red, u32 green, u32 blue, u32 alpha);
void GX__SetTevSwapMode_80171fd0(u32 stage, u32 colorTable, u32 textureTable);

// ---- Indirect texturing
void GX__SetIndTexOrder_80171a6c(u32 stage, u32 coord, u32 map);
// A shorter form of SetTevIndirect for plain warping.
void GX__SetTevIndWarp_80171ba0(u32 stage, u32 indirectStage, u32 signedOffsets, u32 replace,
                                u32 matrix);
void GX__SetTevIndirect_801717ac(u32 stage, u32 indirectStage, u32 format, u32 bias, u32 matrix,
                                 u32 wrapS, u32 wrapT, u32 addPrevious, u32 unwarpedLod, u32 alpha);

// ---- Texture coordinates
void GX__SetTexCoordGen2_8016e37c(u32 coord, u32 type, u32 source, u32 matrix, u32 normalize,
                                  u32 postMatrix);
void GX__EnableTexOffsets_8016f37c(u32 coord, u32 line, u32 point);
// While enabled, the scale no longer follows the size of the loaded texture: scaleS 64 spreads 0
// to 1 over 64 texels.
void GX__SetTexCoordScaleManually_80171180(u32 coord, u32 enable, u32 scaleS, u32 scaleT);
void GX__SetTexCoordBias_801711fc(u32 coord, u32 biasS, u32 biasT);

// ---- Textures. The objects are the game's (drifmoor/gx/texture_objects.h).
void GX__InitTexObj_801707f8(u32 object, u32 texels, u32 width, u32 height, u32 format, u32 wrapS,
                             u32 wrapT, u32 mipmap);
// The texels are indices into a palette, so the one named by tlutName has to be loaded with
// LoadTlut before drawing.
void GX__InitTexObjCI_80170a04(u32 object, u32 texels, u32 width, u32 height, u32 format, u32 wrapS,
                               u32 wrapT, u32 mipmap, u32 tlutName);
// Floats travel in registers of their own: biasClamp follows magFilter among the integer
// registers, whatever stands between them here.
void GX__InitTexObjLOD_80170a4c(u32 object, u32 minFilter, u32 magFilter, f32 minLod, f32 maxLod,
                                f32 lodBias, u32 biasClamp, u32 edgeLod, u32 maxAniso);
void GX__InitTexObjWrapMode_80170b50(u32 object, u32 wrapS, u32 wrapT);
void GX__InitTexObjTlut_80170b64(u32 object, u32 tlutName);
void GX__InitTexObjFilter_80170b6c(u32 object, u32 minFilter, u32 magFilter);
void GX__InitTexObjLODBias_80170b94(u32 object, f32 bias);
void GX__InitTexObjUserData_80170be8(u32 object, u32 userData);
// Addresses of the results; each may be 0.
void GX__GetTexObjAll_80170bf8(u32 object, u32 texels, u32 width, u32 height, u32 format, u32 wrapS,
                               u32 wrapT, u32 mipmap);
void GX__GetTexObjLODAll_80170cbc(u32 object, u32 minFilter, u32 magFilter, u32 minLod, u32 maxLod,
                                  u32 lodBias, u32 biasClamp, u32 edgeLod, u32 maxAniso);
// A texture that can't be used is reported, and the map shows nothing.
void GX__LoadTexObj_80170f2c(u32 object, u32 map);
void GX__LoadTexObjPreLoaded_80170dc8(u32 object, u32 region, u32 map);
// Fills in the object alone. LoadTlut then puts the palette under the name that texture objects
// use.
void GX__InitTlutObj_80170f80(u32 object, u32 colors, u32 format, u32 entries);
void GX__LoadTlut_80170fa8(u32 object, u32 name);

// ---- Transform. Matrices and vectors by address; what lies outside of memory changes nothing.
void GX__SetViewport_801733b4(f32 left, f32 top, f32 width, f32 height, f32 nearZ, f32 farZ);
// As SetViewport, with the top moved by half a line for one of the two interlaced fields.
void GX__SetViewportJitter_80173378(f32 left, f32 top, f32 width, f32 height, f32 nearZ, f32 farZ,
                                    u32 field);
// Writes six floats, 24 bytes, in the order of SetViewport's parameters.
void GX__GetViewportv_801733e0(u32 target);
void GX__SetZScaleOffset_80173400(f32 scale, f32 offset);
void GX__SetScissor_80173430(u32 left, u32 top, u32 width, u32 height);
void GX__SetScissorBoxOffset_801734e0(u32 x, u32 y);
// `matrix` is the address of 4x4 floats; `type` tells perspective from orthographic.
void GX__SetProjection_8017301c(u32 matrix, u32 type);
// Seven floats, the type first and then six coefficients: the form that GetProjectionv writes.
void GX__SetProjectionv_80173080(u32 values);
void GX__GetProjectionv_801730cc(u32 target);
// Three rows of four floats, 48 bytes. Ids count matrix rows, so the second matrix has id 3.
void GX__LoadPosMtxImm_8017310c(u32 matrix, u32 id);
// The index counts within an array given to SetArray, which must come first.
void GX__LoadPosMtxIndx_8017315c(u32 index, u32 id);
// Reads from a 3x4 matrix too, but uses just its 3x3 part.
void GX__LoadNrmMtxImm_80173188(u32 matrix, u32 id);
void GX__LoadNrmMtxIndx3x3_801731e0(u32 index, u32 id);
// `type` decides between three rows and two, so 48 or 32 bytes are read.
void GX__LoadTexMtxImm_80173234(u32 matrix, u32 id, u32 type);
// `light` is a bit and not a number: light 3 is 8.
void GX__LoadLightObjImm_80170320(u32 object, u32 light);

// ---- Vertices. Lists by address.
void GX__ClearVtxDesc_8016dc34();
// Says whether an attribute comes directly, by index or not at all. Its encoding is set apart from
// this, by SetVtxAttrFmt.
void GX__SetVtxDesc_8016d3a4(u32 attribute, u32 type);
// Pairs of attribute and type, ended by attribute 0xFF.
void GX__SetVtxDescv_8016d608(u32 list);
void GX__GetVtxDesc_8016d9f0(u32 attribute, u32 target);
void GX__GetVtxDescv_8016dba4(u32 list);
// `fraction` is the number of fractional bits of integer types: with 8, an s16 of 0x0180 is 1.5.
void GX__SetVtxAttrFmt_8016dc68(u32 format, u32 attribute, u32 count, u32 type, u32 fraction);
void GX__SetVtxAttrFmtv_8016de08(u32 format, u32 list);
// Here count, type and fraction are addresses for the results.
void GX__GetVtxAttrFmt_8016e04c(u32 format, u32 attribute, u32 count, u32 type, u32 fraction);
void GX__GetVtxAttrFmtv_8016e2b8(u32 format, u32 list);
// The stride is in bytes: with base 0x80400000 and stride 12, index 5 is read at 0x8040003C.
void GX__SetArray_8016e1c4(u32 attribute, u32 base, u32 stride);

// ---- Draws
void GX__Begin_8016f0f0(u32 primitive, u32 format, u32 count);
void GX__End_80044b30();
// Uses vertex format 3 meanwhile and puts the game's layout back.
void GX__DrawSphere_80172a30(u32 major, u32 minor);
void GX__BeginDisplayList_80172e00(u32 list, u32 size);
u32 GX__EndDisplayList_80172eb4();  // bytes; 0 when they didn't fit

// ---- Start and synchronisation
u32 GX__Init_8016b850(u32 buffer, u32 size);  // the FIFO object
void __GX__InitRevisionBits_8016b720();
void __GX__PEInit_8016ee14();
void GX__SetCPUFifo_8016c94c(u32 fifo);
void GX__SetGPFifo_8016cb2c(u32 fifo);
void GX__GetCPUFifo_8016cf10(u32 target);
void __GX__SaveFifo_8016cdbc(u32 fifo);
void GX__ResetWriteGatherPipe_8016e6b0();
// The token is ignored; just the dirty state and pending writes are cleared.
void GX__SetDrawSync_8016ed08(u32 token);
void GX__DrawDone_8016eab0();
// Neither argument is used, so DrawDone can call it with zeros.
void GX__FinishInterruptHandler_8016ed94(u32 interrupt, u32 context);
void GX__PixModeSync_8016eb70();
void GX__SetDirtyState_8016ee78();
void __GX__SetSUTexRegs_801712f0();
void __GX__SetTmemConfig_80171458(u32 configuration);
void __GX__FlushTextureState_80171c28();

// ---- Copies of the frame buffer
void GX__SetTexCopySrc_8016f478(u32 left, u32 top, u32 width, u32 height);
void GX__SetTexCopyDst_8016f4dc(u32 width, u32 height, u32 format, u32 halfSize);
void GX__SetDispCopyFrame2Field_8016f5f8(u32 mode);
void GX__SetCopyClamp_8016f618(u32 clamp);
void GX__SetCopyFilter_8016fa40(u32 antialias, u32 samplePattern, u32 verticalFilter, u32 filter);
// The destination is ignored: the picture goes to the renderer and not to guest memory.
void GX__CopyDisp_8016fc38(u32 destination, u32 clear);  // ends the frame and shows it
void GX__CopyTex_8016fd74(u32 destination, u32 clear);
void GX__ClearBoundingBox_8016fecc();

// The game called a function that has no host function: reports it and ends the process.
[[noreturn]] void HaltGX(u32 guestAddress, const char* name);

}  // extern "C"
