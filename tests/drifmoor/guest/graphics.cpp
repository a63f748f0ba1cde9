/*
 * Draws the same scene again and again, times sixty frames and reports the milliseconds.
 * ShowPictures prepares light, textures, vertex format and a display list once, and DrawFrame
 * reuses them. DrawSquare writes vertices straight into the command stream, so the order of its
 * writes has to match DescribeVertices. kMatrix and kColor are scratch places in the game's
 * memory, overwritten from call to call.
 */
#include "graphics.h"

#include <initializer_list>

#include "drifmoor/gx/entries.h"
#include "drifmoor/os/entries.h"
#include "graphics_hooks.h"
#include "program.h"

// As a recompiler writes an entry's address.
extern "C" decltype(func_8016b850) func_8016B850;

namespace {

constexpr u32 kData = kGameData + 0x10000;
constexpr u32 kProjection = kData;
constexpr u32 kMatrix = kData + 0x40;
constexpr u32 kNormals = kData + 0x80;
constexpr u32 kLight = kData + 0xA0;
constexpr u32 kColor = kData + 0xE0;
constexpr u32 kTexture = kData + 0x100;  // the objects
constexpr u32 kIndexedTexture = kData + 0x120;
constexpr u32 kMirror = kData + 0x140;
constexpr u32 kPalette = kData + 0x160;
constexpr u32 kCopiedPalette = kData + 0x170;
constexpr u32 kFormat = kData + 0x180;
constexpr u32 kTexels = kData + 0x200;
constexpr u32 kIndices = kData + 0x300;
constexpr u32 kColors = kData + 0x320;
constexpr u32 kMirrorTexels = kData + 0x10000;
constexpr u32 kList = kData + 0x1000;
constexpr u32 kListBytes = 0x400;
constexpr u32 kFifo = kData + 0x2000;
constexpr u32 kFifoBytes = 0x1000;
constexpr u32 kFrameBuffer = 0x80900000;

constexpr u32 kWidth = 640, kHeight = 480;

void StoreFloats(u32 address, std::initializer_list<f32> values) {
  for (const f32 value : values) {
    Memory::WriteFloat32(address, value);
    address += 4;
  }
}
void StoreHalves(u32 address, std::initializer_list<u16> values) {
  for (const u16 value : values) {
    Memory::Write16(address, value);
    address += 2;
  }
}

// Each colour goes through the one word at kColor, so the address is good only until the next
// call.
u32 Color(u32 rgba) {
  Memory::Write32(kColor, rgba);
  return kColor;
}

// x, y in pixels from the top left corner, z away from the viewer.
void UsePixels() {
  // Row by row: x from 0 to 640 becomes -1 to 1, y from 0 to 480 becomes 1 to -1, and Place's
  // depth of -500 lands on 0.5 - 1 = -0.5.
  StoreFloats(kProjection, {2.0f / kWidth, 0, 0, -1,   //
                            0, -2.0f / kHeight, 0, 1,  //
                            0, 0, -0.001f, -1,         //
                            0, 0, 0, 1});
  func_8017301c(kProjection, GX_ORTHOGRAPHIC);
  func_801733b4(0, 0, kWidth, kHeight, 0, 1);
  func_80173430(0, 0, kWidth, kHeight);
}

void Place(f32 x, f32 y, f32 scale) {
  StoreFloats(kMatrix, {scale, 0, 0, x, 0, scale, 0, y, 0, 0, scale, -500});
  func_8017310c(kMatrix, GX_PNMTX0);
}

// One white light, far away behind the viewer's left shoulder.
void SwitchLightOn() {
  Memory::Write32(kLight + 0x0C, 0xFFFFFFFF);
  // Two triples of factors, 1, 0, 0 each, then the position and an empty direction. y counts
  // downwards here, so -1e6 is above.
  StoreFloats(kLight + 0x10, {1, 0, 0, 1, 0, 0, -1e6f, -1e6f, 1e6f, 0, 0, 0});
  func_80170320(kLight, 1);
  func_8017054c(1);
  func_80170570(GX_COLOR0A0, 1, GX_SRC_REG, GX_SRC_REG, 1, GX_DF_CLAMP, GX_AF_NONE);
  func_8017039c(GX_COLOR0A0, Color(0x202020FF));
  StoreFloats(kMatrix, {1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0});
  func_80173188(kMatrix, GX_PNMTX0);
}

// One colour above the other, where the texture is that the display list shows.
void StoreTexels(u16 upper, u16 lower) {
  // Tiles of this format are 4 by 4 and the texture is 4 wide, so the rows simply follow each
  // other, 8 bytes apiece.
  for (u32 row = 0; row < 16; ++row) {
    const u16 color = row < 8 ? upper : lower;
    StoreHalves(kTexels + row * 8, {color, color, color, color});
  }
  func_801A162C(kTexels, 16 * 8);
}

void MakeTextures() {
  StoreTexels(0xFFFF, 0xFFFF);
  func_801707f8(kTexture, kTexels, 4, 16, GX_TF_RGB565, GX_CLAMP, GX_CLAMP, 0);
  func_80170b6c(kTexture, GX_NEAR, GX_NEAR);

  // Yellow above magenta.
  for (u32 row = 0; row < 8; ++row) Memory::Write32(kIndices + row * 4, row < 4 ? 0 : 0x33333333);
  StoreHalves(kColors, {0xFFE0, 0, 0, 0xF81F, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0});
  func_80170a04(kIndexedTexture, kIndices, 8, 8, GX_TF_C4, GX_CLAMP, GX_CLAMP, 0, 5);
  func_80170b6c(kIndexedTexture, GX_NEAR, GX_NEAR);
  func_80170f80(kPalette, kColors, GX_TL_RGB565, 16);
  // The original is wiped, so the later load works only if these three words hold the whole
  // palette object.
  for (u32 i = 0; i < 12; i += 4) {  // all of it
    Memory::Write32(kCopiedPalette + i, Memory::Read32(kPalette + i));
    Memory::Write32(kPalette + i, 0);
  }

  func_801707f8(kMirror, kMirrorTexels, 320, 240, GX_TF_RGBA8, GX_CLAMP, GX_CLAMP, 0);
}

void DescribeVertices() {
  StoreFloats(kNormals, {0, 0, 1});
  func_8016dc34();
  func_8016d3a4(GX_VA_POS, GX_DIRECT);
  func_8016d3a4(GX_VA_NRM, GX_INDEX8);
  func_8016d3a4(GX_VA_TEX0, GX_DIRECT);
  func_8016dc68(GX_VTXFMT0, GX_VA_POS, GX_POS_XYZ, GX_F32, 0);
  func_8016dc68(GX_VTXFMT0, GX_VA_NRM, GX_NRM_XYZ, GX_F32, 0);
  func_8016dc68(GX_VTXFMT0, GX_VA_TEX0, GX_TEX_ST, GX_F32, 0);
  func_8016e1c4(GX_VA_NRM, kNormals, 12);
}

// A square from -1 to 1 with the whole texture.
void DrawSquare() {
  // Each vertex takes 21 bytes: three floats, one index byte for the normal, two floats. s = 0
  // becomes x = -1, and s = 1 becomes x = 1.
  func_8016f0f0(GX_QUADS, GX_VTXFMT0, 4);
  constexpr f32 kCorners[4][2] = {{0, 0}, {1, 0}, {1, 1}, {0, 1}};
  for (const auto& [s, t] : kCorners) {
    for (const f32 value : {2 * s - 1, 2 * t - 1, 0.0f}) GX_HLE_FIFO_WriteFloat(value);
    GX_HLE_FIFO_Write8(0);
    GX_HLE_FIFO_WriteFloat(s);
    GX_HLE_FIFO_WriteFloat(t);
  }
  func_80044b30();
}

// Until func_80172EB4 the writes land in the list. Place and texture aren't part of it, so
// DrawFrame sets them before playing it.
u32 RecordSquare() {
  func_80172e00(kList, kListBytes);
  DrawSquare();
  return func_80172EB4();
}

void ShowTexture(u32 object) {
  func_80170f2c(object, GX_TEXMAP0);
  func_801722a8(1);
  func_8017214c(0, GX_TEXCOORD0, GX_TEXMAP0, GX_COLOR0A0);
  func_80171c4c(0, GX_MODULATE);
}

void DrawFrame(u32 listBytes) {
  // The material's colour alone.
  func_8017214c(0, GX_TEXCOORD_NULL, GX_TEXMAP_NULL, GX_COLOR0A0);
  func_80171c4c(0, GX_PASSCLR);
  func_80170474(GX_COLOR0A0, Color(0xFF0000FF));
  Place(160, 240, 120);
  func_80172a30(16, 32);

  // The texture is multiplied by this colour, so the red of the first shape has to go.
  func_80170474(GX_COLOR0A0, Color(0xFFFFFFFF));
  ShowTexture(kTexture);
  Place(480, 120, 80);
  func_80172F64(kList, listBytes);

  func_80170fa8(kCopiedPalette, 5);
  ShowTexture(kIndexedTexture);
  Place(400, 360, 60);
  DrawSquare();

  // The left half of the picture, once more in small.
  func_8016f478(0, 0, 320, 240);
  func_8016f4dc(320, 240, GX_TF_RGBA8, 0);
  // The copy has to come before the square that shows it. The 0 keeps the picture for more
  // drawing, while the 1 at the end of the frame clears it.
  func_8016fd74(kMirrorTexels, 0);
  ShowTexture(kMirror);
  Place(560, 360, 60);
  DrawSquare();

  func_8016fc38(kFrameBuffer, 1);
}

// As the game's own code does it.
void SetClearColor(u32 red, u32 green, u32 blue) {
  // Each register word follows a command byte; for 0, 0, 64 the middle word is 0x50000040.
  for (const u32 word : {0x4F00FF00 | red, 0x50000000 | green << 8 | blue, 0x51FFFFFFu}) {
    GX_HLE_FIFO_Write8(0x61);
    GX_HLE_FIFO_Write32(word);
  }
}

u64 Ticks() {
  // The lower half waits in gpr[4] and must be fetched before another call replaces it.
  const u32 upper = Call(OS__GetTime_HLE);
  return u64{upper} << 32 | g_currentCpuContext->gpr[4];
}

}  // namespace

void ShowPictures() {
  func_8016B850(kFifo, kFifoBytes);
  func_8016f438(0, 0, kWidth, kHeight);
  func_8016f4b8(kWidth, kHeight);
  func_8016f618(3);  // nothing from outside comes in at the edges
  SetClearColor(0, 0, 64);
  func_8016f3b8(GX_CULL_NONE);
  UsePixels();
  SwitchLightOn();
  MakeTextures();
  DescribeVertices();
  const u32 listBytes = RecordSquare();

  constexpr u32 kFirst = 30, kFrames = 60, kTicksPerMillisecond = 60'750;
  for (u32 i = 0; i < kFirst; ++i) DrawFrame(listBytes);  // shaders are made meanwhile
  // White turns into green above blue at the same address, with object and list unchanged, so the
  // timed frames have to pick up the new texels.
  StoreTexels(0x07E0, 0x001F);
  const u64 start = Ticks();
  for (u32 i = 0; i < kFrames; ++i) DrawFrame(listBytes);
  StoreText(kFormat, "graphics: %d frames in %d ms, list of %d bytes");
  Call(func_801A25D0,
       {kFormat, kFrames, static_cast<u32>((Ticks() - start) / kTicksPerMillisecond), listBytes});
}
