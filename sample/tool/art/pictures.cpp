// The textures of the world: ground, runes, glow, ripples and the orb.
#include <algorithm>
#include <numbers>

#include "tool/art/art.h"
#include "tool/art/texture_encoding.h"

namespace {

constexpr f32 kPi = std::numbers::pi_v<f32>;

// Moss and short grass around worn flagstones.
Image Ground() {
  Image image(128, 128);
  image.Fill([](f32 u, f32 v) {
    const f32 broad = Clouds(u * 4, v * 4, 4, 11);
    const f32 blades =
        Noise(u * 64, v * 24, 24, 12) * 0.6f + Noise(u * 128, v * 128, 128, 13) * 0.4f;
    const Colour moss =
        Mix(Colour{0.16f, 0.27f, 0.18f}, Colour{0.42f, 0.55f, 0.28f}, broad * 0.6f + blades * 0.5f);
    const f32 stone = SmoothStep(0.60f, 0.68f, Clouds(u * 5, v * 5, 5, 29, 2));
    const f32 grain = Clouds(u * 16, v * 16, 16, 31);
    return Mix(moss, Mix(Colour{0.38f, 0.38f, 0.42f}, Colour{0.60f, 0.58f, 0.56f}, grain),
               stone * 0.75f);
  });
  return image;
}

// The strokes of eight runes on a grid 2 wide and 4 high, as pairs of points.
constexpr const char* kRunes[8] = {"0004 0123 0332", "0004 0222 2224", "1014 0112 2112",
                                   "0420 0024",      "0004 2024 0222", "1002 0214 1422 2210",
                                   "0004 0021 2102", "1014 0010 1424"};

// Indices: below 96 shades of stone, above it the strength of the runes' glow. Two palettes give
// the glow its colour.
Image Runes() {
  Image image(64, 64);
  image.Fill([](f32 u, f32 v) {
    const f32 x = u * 4 - std::floor(u * 4), y = v * 2 - std::floor(v * 2);
    const char* rune = kRunes[static_cast<u32>(u * 4) + 4 * static_cast<u32>(v * 2)];
    f32 nearest = 1;
    for (; *rune; rune += rune[4] ? 5 : 4) {
      const auto across = [](char digit) { return 0.25f + 0.25f * static_cast<f32>(digit - '0'); };
      const auto down = [](char digit) { return 0.16f + 0.17f * static_cast<f32>(digit - '0'); };
      const f32 x0 = across(rune[0]), y0 = down(rune[1]), dx = across(rune[2]) - x0,
                dy = down(rune[3]) - y0;
      const f32 t =
          std::clamp(((x - x0) * dx + (y - y0) * dy * 4) / (dx * dx + dy * dy * 4), 0.0f, 1.0f);
      nearest = std::min(nearest, std::hypot(x - x0 - t * dx, (y - y0 - t * dy) * 2));
    }
    const f32 glow = 1 - SmoothStep(0.05f, 0.16f, nearest);
    const f32 joint = SmoothStep(0.0f, 0.05f, std::min(y, 1 - y));
    const f32 stone = (0.35f + 0.65f * Clouds(u * 8, v * 8, 8, 41)) * (0.45f + 0.55f * joint);
    const f32 index = glow > 0.08f ? 96 + glow * 159 : stone * 95;
    return Colour{index / 255, 0, 0, 1};
  });
  return image;
}

std::vector<u8> RunePalette(const Colour& glow) {
  BigEndianBytes palette;
  for (u32 i = 0; i < 256; ++i) {
    const f32 stone = static_cast<f32>(std::min(i, 95u)) / 95,
              light = i < 96 ? 0 : static_cast<f32>(i - 96) / 159;
    const Colour dark = Mix(Colour{0.13f, 0.13f, 0.19f}, Colour{0.56f, 0.55f, 0.62f}, stone);
    const Colour lit = Mix(Mix(dark, glow, std::min(1.0f, 0.25f + light)), {1, 1, 1, 1},
                           SmoothStep(0.7f, 1.2f, light));
    palette.Put(PackRGB5A3(i < 96 ? dark : lit));
  }
  return palette.Bytes();
}

// A soft light on black, to be added to what is behind it.
Image Glow() {
  Image image(64, 64);
  image.Fill([](f32 u, f32 v) {
    const f32 distance = std::hypot(u - 0.5f, v - 0.5f) * 2;
    const f32 halo = std::pow(std::max(0.0f, 1 - distance), 2.2f),
              core = 1 - SmoothStep(0.05f, 0.22f, distance);
    const f32 light = std::min(1.0f, halo * 0.75f + core);
    return Colour{light, light, light, 1};
  });
  return image;
}

// Two crossing waves; each channel moves the mirrored picture along one axis.
Image Ripple() {
  Image image(64, 64);
  image.Fill([](f32 u, f32 v) {
    const f32 along = std::sin(2 * kPi * (v * 3 + 0.12f * std::sin(2 * kPi * u)));
    const f32 across = std::sin(2 * kPi * (u * 2 + v));
    return Colour{0.5f + 0.42f * along, 0, 0, 0.5f + 0.42f * (0.7f * across + 0.3f * along)};
  });
  return image;
}

// Swirls of light in glass.
Image Orb() {
  Image image(64, 64);
  image.Fill([](f32 u, f32 v) {
    const f32 bend = Clouds(u * 4, v * 4, 4, 57);
    const f32 band = 0.5f + 0.5f * std::sin(2 * kPi * (u * 2 + v * 3 + bend * 1.6f));
    return Mix(Mix(Colour{0.10f, 0.22f, 0.62f}, Colour{0.25f, 0.80f, 0.95f}, band),
               Colour{1, 0.96f, 0.82f}, SmoothStep(0.82f, 1.0f, band));
  });
  return image;
}

}  // namespace

void AddPictures(AssetPack& pack) {
  pack.Add("GroundTexture", EncodeCMPRWithMipmaps(Ground()));
  pack.Add("RuneTexture", EncodeC8(Runes()));
  pack.Add("BluePalette", RunePalette({0.25f, 0.65f, 1.0f}));
  pack.Add("GoldPalette", RunePalette({1.0f, 0.72f, 0.22f}));
  pack.Add("GlowTexture", EncodeRGB5A3(Glow()));
  pack.Add("RippleTexture", EncodeIA8(Ripple()));
  pack.Add("OrbTexture", EncodeRGBA8(Orb()));
}
