// A whole scene as a game sends it: sky, lit and fogged ground, a textured ball, lights that glow
// additively, and water that shows the frame buffer's copy bent by a ripple texture. The picture is
// for people (OXBARROW_TEST_PICTURES); the test checks that each part is where it belongs.
#include <gtest/gtest.h>

#include <cmath>
#include <numbers>

#include "gx/gx_copy.h"
#include "gx/gx_texture.h"
#include "tests/ochre/support/command_bytes.h"
#include "tests/ochre/support/test_renderer.h"

namespace {

using test::Color;
using test::CommandBytes;
using test::Picture;

struct Vec {
  f32 x, y, z;
};
Vec operator+(Vec a, Vec b) { return {a.x + b.x, a.y + b.y, a.z + b.z}; }
Vec operator*(Vec a, f32 s) { return {a.x * s, a.y * s, a.z * s}; }

// The camera stands behind and above the ball and looks down a little.
constexpr f32 kPitch = -0.42f;
constexpr Vec kEye{0, 6, 10};

// Moves a point so that the eye is the origin, then turns it around the x axis. The world's origin
// becomes (0, -6, -10) and then about (0, -1.4, -11.6): a little below the line of sight and in
// front, since the camera looks along negative z.
Vec ToView(Vec p) {
  const Vec q{p.x - kEye.x, p.y - kEye.y, p.z - kEye.z};
  const f32 c = std::cos(kPitch), s = std::sin(kPitch);
  return {q.x, c * q.y + s * q.z, -s * q.y + c * q.z};
}

// Loads the same transformation as ToView: the translation is where ToView puts the world's
// origin. Both must stay alike, because lights and glows are placed with ToView while ground and
// ball go through this matrix. The second matrix is for normals and has the rotation only.
void Camera(CommandBytes& out) {
  const f32 c = std::cos(kPitch), s = std::sin(kPitch);
  const Vec t = ToView({0, 0, 0});
  out.XfFloats(0x000, {1, 0, 0, t.x, 0, c, s, t.y, 0, -s, c, t.z});
  out.XfFloats(0x400, {1, 0, 0, 0, c, s, 0, -s, c});
}

void Perspective(CommandBytes& out) {
  // The words are the bits of floats, except the last, which chooses the kind of projection: 0 for
  // perspective, 1 for a flat one.
  out.Xf(0x1020, {0x3FCDDF67, 0, 0x40093F9A, 0, 0xBC010204, 0xBF010204, 0});
}

void FlatProjection(CommandBytes& out) {
  // Lets positions be given in pixels of a 640 by 480 picture. The first scale is 2 / 640, so x =
  // 640 becomes 640 * 0.003125 - 1 = 1; the second is -2 / 480, which makes y grow downwards. The
  // position matrix becomes the identity, so Camera must run again before anything is drawn in the
  // world.
  out.Xf(0x1020, {0x3B4CCCCD, 0xBF800000, 0xBB888889, 0x3F800000, 0, 0xBF000000, 1});
  out.XfFloats(0x000, {1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0});
}

// Brings the graphics state to a known start. It has to come first, since the later helpers change
// just the registers in which they differ.
void Start(CommandBytes& out) {
  for (const u32 word :
       {0x00000010u, 0x01666666u, 0x02666666u, 0x03666666u, 0x04666666u, 0x20156156u, 0x213D5335u,
        0x5902ACABu, 0x2200180Cu, 0x40000017u, 0x41000118u, 0x42000000u, 0x43000000u, 0xF33F0000u,
        0xF4000000u, 0xF5000000u, 0xF1000000u, 0x28000000u, 0xC008FFFAu, 0xC108FFD0u, 0x10000000u,
        0xF6000004u, 0xF700000Eu, 0xF8000000u, 0xF900000Cu, 0xFA000005u, 0xFB00000Du, 0xFC00000Au,
        0xFD00000Eu, 0x4F00FF10u, 0x50001830u, 0x51FFFFFFu, 0x53595000u, 0x54000015u}) {
    // The top byte of each word names its register: 0x40000017 sets register 0x40 to 0x17.
    out.Bp(static_cast<u8>(word >> 24), word);
  }
  // The viewport's halves are 320 and -240, and its centre is 662 and 582: the middle of the
  // picture plus the 342 by which the hardware shifts its coordinates.
  out.Xf(0x101A, {0x43A00000, 0xC3700000, 0x4B7FFFFF, 0x44258000, 0x44118000, 0x4B7FFFFF});
  out.Xf(0x1018, {0x3CF3CF00}).Xf(0x1019, {0x00F3CF3C}).Xf(0x1009, {1}).Xf(0x103F, {0});
  out.Xf(0x100E, {0x401}).Xf(0x1010, {0x401}).Xf(0x1012, {0});
  // Format 0: position and colour; format 1: position, normal, texture coordinate.
  out.Cp(0x70, 0x41216009)
      .Cp(0x71, 0x41217009)
      .Cp(0x80, 0x80000000)
      .Cp(0x81, 0x80000000)
      .Cp(0x90, 0)
      .Cp(0x91, 0);
}

// Switches back to vertices of position and colour without texture or lighting. It undoes what
// LitAndTextured changes in the registers both share, so the two can alternate.
void ColouredVertices(CommandBytes& out) {
  out.Cp(0x50, 0x2200).Cp(0x60, 0).Xf(0x103F, {0}).Xf(0x100E, {0x401}).Xf(0x1010, {0x401});
  out.Bp(0x00, 0x10).Bp(0x28, 0).Bp(0xC0, 0x08FFFA).Bp(0xC1, 0x08FFD0);
}

void Sky(CommandBytes& out) {
  ColouredVertices(out);
  FlatProjection(out);
  // 0x0E has neither the test bit nor the write bit. The sky covers what is there and leaves no
  // depth behind, so everything drawn later lies in front of it. The usual 0x17 is restored at the
  // end.
  out.Bp(0x40, 0x0E).Draw(GX_QUADS, GX_VTXFMT0, 4);
  out.FlatVertex(0, 0, 0, 0x141A3CFF).FlatVertex(640, 0, 0, 0x141A3CFF);
  out.FlatVertex(640, 300, 0, 0xE88A5AFF).FlatVertex(0, 300, 0, 0xE88A5AFF);
  out.Bp(0x40, 0x17);
}

// Each light takes 16 words from 0x600 on, with its position in view space, hence ToView.
// Brightness falls as 1 / (1 + k2 * d * d): with k2 = 0.05 it is about 0.56 at a distance of 4,
// and with k2 = 0 the light does not fade.
void Light(CommandBytes& out, u16 index, u32 color, f32 k2, Vec position) {
  const Vec p = ToView(position);
  const auto bits = [](f32 value) { return std::bit_cast<u32>(value); };
  out.Xf(0x600 + 0x10 * index, {0, 0, 0, color, bits(1), 0, 0, bits(1), 0, bits(k2), bits(p.x),
                                bits(p.y), bits(p.z), 0, 0, 0});
}

void LitAndTextured(CommandBytes& out, u32 size) {
  out.Cp(0x50, 0x0A00).Cp(0x60, 1).Xf(0x103F, {1}).Xf(0x1040, {0x280}).Xf(0x1050, {0x3D});
  out.Xf(0x100A, {0x283048FF}).Xf(0x100C, {0xFFFFFFFF}).Xf(0x100E, {0x70E}).Xf(0x1010, {0x400});
  out.Bp(0x00, 0x11).Bp(0x28, 0x40).Bp(0xC0, 0x08F8AF).Bp(0xC1, 0x08F2F0);
  // The size registers hold one less than the size, 63 for a texture of 64. The caller must pass
  // the size of the texture that is bound when the vertices are drawn.
  out.Bp(0x30, size - 1).Bp(0x31, size - 1).Bp(0x80, 0x95).Bp(0x84, 0);
}

// Writes eight floats in the order that format 1 reads them. One too few or too many would shift
// every vertex and command after it.
void LitVertex(CommandBytes& out, Vec position, Vec normal, f32 u, f32 v) {
  for (const f32 value : {position.x, position.y, position.z, normal.x, normal.y, normal.z, u, v})
    out.F32(value);
}

f32 Height(f32 x, f32 z) { return 0.35f * std::sin(x * 1.3f) * std::cos(z * 1.1f); }

void Ground(CommandBytes& out) {
  constexpr int kCells = 24;
  const auto vertex = [&](int column, int row) {
    const f32 x = -12 + static_cast<f32>(column), z = -14 + static_cast<f32>(row) * 0.75f;
    // The slopes are differences over a distance of 0.2, so (-slopeX, 0.2, -slopeZ) is at right
    // angles to the surface. The 0.04 in the length is 0.2 squared.
    const f32 slopeX = Height(x + 0.1f, z) - Height(x - 0.1f, z),
              slopeZ = Height(x, z + 0.1f) - Height(x, z - 0.1f);
    const f32 length = std::sqrt(slopeX * slopeX + 0.04f + slopeZ * slopeZ);
    LitVertex(out, {x, Height(x, z), z}, {-slopeX / length, 0.2f / length, -slopeZ / length}, x / 4,
              z / 4);
  };
  for (int row = 0; row < kCells; ++row) {
    // The count must match what the loop sends: 25 columns with two vertices each are 50. The
    // strip runs in a zigzag between this row and the next.
    out.Draw(GX_TRIANGLESTRIP, GX_VTXFMT1, 2 * (kCells + 1));
    for (int column = 0; column <= kCells; ++column) {
      vertex(column, row);
      vertex(column, row + 1);
    }
  }
}

void Ball(CommandBytes& out, Vec center, f32 radius) {
  constexpr int kSteps = 16;
  const auto vertex = [&](int column, int row) {
    const f32 a = 2 * std::numbers::pi_v<f32> * static_cast<f32>(column) / kSteps;
    const f32 b = std::numbers::pi_v<f32> * static_cast<f32>(row) / kSteps;
    // Row 0 is the top pole and the last row the bottom one. The normal has length 1, so scaling
    // it by the radius and adding the centre gives the position.
    const Vec normal{std::sin(b) * std::cos(a), std::cos(b), std::sin(b) * std::sin(a)};
    LitVertex(out, center + normal * radius, normal, static_cast<f32>(column) / 4,
              static_cast<f32>(row) / 8);
  };
  for (int row = 0; row < kSteps; ++row) {
    out.Draw(GX_TRIANGLESTRIP, GX_VTXFMT1, 2 * (kSteps + 1));
    // The last column repeats the place of the first, but with u = 4 instead of 0, so the texture
    // runs on across the seam.
    for (int column = 0; column <= kSteps; ++column) {
      vertex(column, row);
      vertex(column, row + 1);
    }
  }
}

// A fan of eight triangles, hence 24 vertices, around a bright centre. The rim keeps the colour
// but has alpha 0, so the glow fades to nothing when it is blended by its alpha. The corners are
// computed in view space, which makes it face the camera and requires an identity position matrix.
void Glow(CommandBytes& out, Vec at, f32 size, u32 color) {
  const Vec p = ToView(at);
  out.Draw(GX_TRIANGLES, GX_VTXFMT0, 24);
  for (int i = 0; i < 8; ++i) {
    const auto rim = [&](int step) {
      const f32 a = std::numbers::pi_v<f32> * static_cast<f32>(step) / 4;
      out.FlatVertex(p.x + size * std::cos(a), p.y + size * std::sin(a), p.z, color & 0xFFFFFF00);
    };
    out.FlatVertex(p.x, p.y, p.z, color);
    rim(i);
    rim(i + 1);
  }
}

// RGB565 in 4 x 4 tiles, big-endian, as the console stores it.
std::vector<u8> GroundTexture(u32 size) {
  std::vector<u8> texels;
  for (u32 tile = 0; tile < size * size / 16; ++tile) {
    for (u32 i = 0; i < 16; ++i) {
      // Texels are stored tile by tile. At size 64 there are 16 tiles in a row, so tile 17 starts
      // at (4, 4), and its texel 6 is at (6, 5).
      const u32 x = tile % (size / 4) * 4 + i % 4, y = tile / (size / 4) * 4 + i / 4;
      const u32 noise = (x * 7919 + y * 104729 + x * y * 31) % 12;
      // The noise runs from 0 to 11, which keeps each channel within its bits: red reaches 13 of
      // 31, green 52 of 63 and blue 9 of 31.
      const u32 texel = (8 + noise / 2) << 11 | (30 + 2 * noise) << 5 | (6 + noise / 3);
      texels.push_back(static_cast<u8>(texel >> 8));
      texels.push_back(static_cast<u8>(texel));
    }
  }
  return texels;
}

std::vector<u8> BallTexture(u32 size) {
  std::vector<u8> texels;
  for (u32 tile = 0; tile < size * size / 16; ++tile) {
    for (u32 i = 0; i < 16; ++i) {
      const u32 x = tile % (size / 4) * 4 + i % 4, y = tile / (size / 4) * 4 + i / 4;
      // The squares are as large as the tiles, 4 by 4 texels, so each tile has a single colour.
      const u32 texel = (x / 4 + y / 4) % 2 != 0 ? 0xFFDF : 0xFB20;
      texels.push_back(static_cast<u8>(texel >> 8));
      texels.push_back(static_cast<u8>(texel));
    }
  }
  return texels;
}

// IA8 in 4 x 4 tiles: the intensity bends one direction, alpha the other.
std::vector<u8> RippleTexture(u32 size) {
  std::vector<u8> texels;
  for (u32 tile = 0; tile < size * size / 16; ++tile) {
    for (u32 i = 0; i < 16; ++i) {
      const u32 x = tile % (size / 4) * 4 + i % 4, y = tile / (size / 4) * 4 + i / 4;
      const f32 phase = 2 * std::numbers::pi_v<f32> / static_cast<f32>(size);
      // The values swing between 28 and 228 around 128, the level of no bend. Both waves fit a
      // whole number of times, so the texture repeats without a seam.
      texels.push_back(static_cast<u8>(128 + 100 * std::sin(phase * static_cast<f32>(2 * y))));
      texels.push_back(static_cast<u8>(128 + 100 * std::sin(phase * static_cast<f32>(3 * x))));
    }
  }
  return texels;
}

// Averages a rectangle, which must not be empty and must lie inside the picture. Alpha is not
// averaged but given as 255.
Color Mean(const Picture& picture, u32 left, u32 top, u32 width, u32 height) {
  u32 r = 0, g = 0, b = 0;
  for (u32 y = top; y < top + height; ++y) {
    for (u32 x = left; x < left + width; ++x) {
      const Color& color = picture.At(x, y);
      r += color.r, g += color.g, b += color.b;
    }
  }
  const u32 count = width * height;
  return {static_cast<u8>(r / count), static_cast<u8>(g / count), static_cast<u8>(b / count), 255};
}

class Garden : public testing::TestWithParam<u32> {};  // render pixels for each of the game's

TEST_P(Garden, LooksLikeOne) {
  const u32 scale = GetParam();
  // The two runs differ in more than size: scale 1 has one sample and no worker, scale 2 has four
  // samples and the worker.
  test::TestRenderer renderer(
      {.msaa = scale == 1 ? 1u : 4u, .scale = static_cast<f32>(scale), .overlap = scale != 1});
  const std::vector<u8> ground = GroundTexture(64), ball = BallTexture(32),
                        ripple = RippleTexture(64);
  // Room for the copy, 320 by 120 texels of two bytes. The same address is used to copy and to
  // bind, which ties the texture to the copy.
  static u8 mirror[320 * 120 * 2];

  renderer.BeginFrame();
  CommandBytes scene;
  Start(scene);
  Sky(scene);
  Camera(scene);
  Perspective(scene);
  Light(scene, 0, 0x8090C0FF, 0, {-20, 30, 10});
  Light(scene, 1, 0xFFD080FF, 0.05f, {2, 2, 3});
  LitAndTextured(scene, 64);
  scene.Bp(0xEE, 0x03B810).Bp(0xEF, 0x408111).Bp(0xF0, 2).Bp(0xF1, 0x43EE00).Bp(0xF2, 0x1A2040);
  renderer.Decode(scene);
  GXBindRawTextureMemory(0, ground.data(), 64, 64, GX_TF_RGB565, 0);
  CommandBytes land;
  Ground(land);
  // The ground must be decoded before the ball's texture is bound, because both use slot 0. For
  // this reason the scene is sent in several pieces.
  renderer.Decode(land);
  GXBindRawTextureMemory(0, ball.data(), 32, 32, GX_TF_RGB565, 0);
  CommandBytes orb;
  LitAndTextured(orb, 32);
  Ball(orb, {0, 1.4f, 2}, 1.2f);
  ColouredVertices(orb);
  // Register 0xF1 at 0 ends the fog. Depth 0x07 tests without writing, so ground and ball hide the
  // glows but the glows do not hide each other. Blending 0x439 adds the colour, weighted by its
  // alpha. The identity matrix fits the view space positions that Glow sends.
  orb.Bp(0xF1, 0)
      .Bp(0x40, 0x07)
      .Bp(0x41, 0x439)
      .XfFloats(0x000, {1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0});
  // Nine steps of 0.7 make 6.3, about one full turn, so the glows form a ring of radius 5.
  for (int i = 0; i < 9; ++i) {
    const f32 angle = static_cast<f32>(i) * 0.7f;
    Glow(orb, {5 * std::cos(angle), 1.5f + 0.3f * static_cast<f32>(i % 3), 5 * std::sin(angle)},
         0.45f, 0xFFE070FF);
  }
  orb.Bp(0x41, 0x118);
  renderer.Decode(orb);

  // The upper half, mirrored at the lower edge and bent by the ripple.
  GXCopyTexWithParams(mirror, false, 0, 0, 640, 240, 320, 120, GX_TF_RGB565, true);
  // The copy above must follow the decoding of the glows, or they would be missing from the
  // reflection. It takes the upper 240 rows at half size and clears nothing, since the water is
  // drawn into the same picture.
  GXBindRawTextureMemory(0, mirror, 320, 120, GX_TF_RGB565, 0);
  GXBindRawTextureMemory(1, ripple.data(), 64, 64, GX_TF_IA8, 0);
  CommandBytes water;
  FlatProjection(water);
  water.Cp(0x50, 0x2200).Cp(0x60, 1).Xf(0x103F, {1}).Xf(0x100E, {0x401}).Xf(0x1010, {0x401});
  water.Bp(0x00, 0x10011).Bp(0x28, 0x40).Bp(0xC0, 0x08F8AF).Bp(0xC1, 0x08F2F0).Bp(0x40, 0x0E);
  water.Bp(0x30, 319).Bp(0x31, 119).Bp(0x80, 0x90).Bp(0x81, 0x95).Bp(0x84, 0).Bp(0x85, 0);
  water.Bp(0x27, 1).Bp(0x25, 0).Bp(0x06, 0x400200).Bp(0x07, 0xD00000).Bp(0x08, 0).Bp(0x10, 0x270);
  water.Draw(GX_QUADS, GX_VTXFMT0, 4);
  // v runs from 1 at row 400 to 0 at row 480, which turns the copy upside down. The 80 rows show
  // 240, so row 450 has v = 0.375 and shows what was at row 90: the sky.
  water.FlatVertex(0, 400, 0, 0x8098B0FF).F32(0).F32(1);
  water.FlatVertex(640, 400, 0, 0x8098B0FF).F32(1).F32(1);
  water.FlatVertex(640, 480, 0, 0x8098B0FF).F32(1).F32(0);
  water.FlatVertex(0, 480, 0, 0x8098B0FF).F32(0).F32(0);
  // Ends the bending, so that draws after the water are not distorted by the ripple.
  water.Bp(0x10, 0);
  renderer.Decode(water);
  GXCopyDispTrackedWithParams(mirror, true, 0, 0, 0, 640, 480, 640, 480);
  renderer.EndFrame();

  const Picture picture = renderer.Shown();
  test::Show(picture, "garden-" + std::to_string(scale));
  ASSERT_EQ(picture.width, 640 * scale);
  ASSERT_EQ(picture.height, 480 * scale);
  struct Region {
    const char* name;
    u32 x, y, width, height;
    Color expected;
  };
  // Places are in the game's pixels and are scaled in the loop, so both runs are held to the same
  // mean colours. The ball's and the glow's background is part of their means.
  const Region regions[] = {{"sky", 20, 5, 600, 20, {30, 31, 61, 255}},
                            {"horizon", 5, 150, 30, 10, {129, 83, 75, 255}},
                            {"far ground", 200, 165, 20, 10, {46, 98, 59, 255}},
                            {"near ground", 200, 340, 20, 20, {62, 133, 61, 255}},
                            {"ball", 290, 260, 60, 60, {131, 99, 93, 255}},
                            {"glow", 553, 296, 30, 30, {220, 251, 127, 255}},
                            {"mirrored ground", 20, 405, 60, 15, {25, 64, 40, 255}},
                            {"mirrored sky", 20, 450, 600, 20, {31, 28, 45, 255}}};
  for (const Region& region : regions) {
    const Color mean = Mean(picture, region.x * scale, region.y * scale, region.width * scale,
                            region.height * scale);
    // The bytes are widened to int before the subtraction, so the difference may be negative. Up
    // to 8 steps of 255 are allowed for differences in filtering and rounding.
    const auto close = [](u8 a, u8 b) { return std::abs(a - b) <= 8; };
    EXPECT_TRUE(close(mean.r, region.expected.r) && close(mean.g, region.expected.g) &&
                close(mean.b, region.expected.b))
        << region.name << ' ' << mean;
  }
}

INSTANTIATE_TEST_SUITE_P(Scales, Garden, testing::Values(1, 2));

}  // namespace
