// The end of the pass in which the engine draws its lights into a texture.
#include "drifmoor/engine/functions.h"
#include "drifmoor/guest_call.h"
#include "drifmoor/guest_field.h"
#include "drifmoor/gx/functions.h"
#include "graphics_hooks.h"
#include "gx/gx_tev.h"

namespace {

struct LightTexture {
  u32 address;

  Field<u32> Kind() const { return {address + 0x44}; }
  Field<u8> Stage() const { return {address + 0x74}; }
  Field<u8> LightsPerPass() const { return {address + 0x75}; }
  Field<u16> Lights() const { return {address + 0x78}; }
};

void DrawWhole(f32 corner, f32 size) {
  GX__Begin_8016f0f0(GX_QUADS, GX_VTXFMT0, 4);
  const f32 vertices[4][2] = {{corner, corner},
                              {corner, corner - size},
                              {corner + size, corner - size},
                              {corner + size, corner}};
  for (u32 i = 0; i < 4; ++i) {
    // The corner's number goes ahead of its two floats, so the vertex format set before must
    // expect a byte there.
    GX_HLE_FIFO_Write8(i);
    for (const f32 part : vertices[i]) GX_HLE_FIFO_WriteFloat(part);
  }
}

}  // namespace

void EGG__LightTexture__SetupTevFinish_HLE_8022e2bc(CpuContext* context) {
  constexpr u32 kOwnCorners = 2, kFinished = 2;
  const GuestCall call(context);
  const LightTexture texture{call.Argument(0)};
  // The corner and size are constants of the game, found below the address in r2.
  const u32 smallData = g_currentCpuContext->gpr[2];
  const u32 perPass = texture.LightsPerPass();
  // 10 lights at 4 a pass leave 2, so places 2 and 3 turn black. A remainder of 0 draws nothing
  // here, and the check keeps a 0 from being divided by.
  const u32 last = perPass != 0 ? texture.Lights() % perPass : 0;
  if (last != 0) {  // the last pass has fewer lights: the others shine black
    constexpr GXColor kBlack{0, 0, 0, 255};
    for (u32 i = last; i < perPass; ++i) {
      // Register 0 is the one that holds the previous stage's result, so the colour registers
      // start at 1. The constant colours start at 0.
      GXSetTevColor(GXTevRegID{i + 1}, kBlack);
      GXSetTevKColor(GXTevKColorID{i}, kBlack);
    }
    const u32 corner = texture.Kind() == kOwnCorners ? 0x61AC : 0x61D0;
    DrawWhole(Field<f32>{smallData - corner}, Field<f32>{smallData - 0x61C0});
  }
  // Set in either case, also when nothing was left to draw.
  texture.Stage() = kFinished;
}
