/*
 * Turns enumeration values of the graphics library into text for log messages. A NameOf overload
 * hands Find the table that fits its type, and Find returns the first entry with the value, or the
 * type and the bare number when there is none. The tables are constants and nothing else is
 * shared, so any thread may call this.
 */
#include "ochre/core/gx_names.h"

#include <span>

#include "platform/types.h"

namespace ochre {
namespace {

struct Name {
  u32 value;
  const char* text;
};

constexpr Name kAttrTypes[] = {
    {0, "GX_NONE"}, {1, "GX_DIRECT"}, {2, "GX_INDEX8"}, {3, "GX_INDEX16"}};

// What a number means depends on the attribute, so an entry can give two readings: 1 is GX_S8 for
// coordinates and GX_RGB8 for colours.
constexpr Name kCompTypes[] = {{0, "GX_U8|GX_RGB565"}, {1, "GX_S8|GX_RGB8"},
                               {2, "GX_U16|GX_RGBX8"}, {3, "GX_S16|GX_RGBA4"},
                               {4, "GX_F32|GX_RGBA6"}, {5, "GX_RGBA8"}};

constexpr Name kCompCounts[] = {{0, "GX_POS_XY|GX_NRM_XYZ|GX_CLR_RGB|GX_TEX_S"},
                                {1, "GX_POS_XYZ|GX_NRM_NBT|GX_CLR_RGBA|GX_TEX_ST"},
                                {2, "GX_NRM_NBT3"}};

// The values jump from 25 to 255, so this table has to be searched and can't be indexed by value.
constexpr Name kAttrs[] = {
    {0, "GX_VA_PNMTXIDX"},    {1, "GX_VA_TEX0MTXIDX"},  {2, "GX_VA_TEX1MTXIDX"},
    {3, "GX_VA_TEX2MTXIDX"},  {4, "GX_VA_TEX3MTXIDX"},  {5, "GX_VA_TEX4MTXIDX"},
    {6, "GX_VA_TEX5MTXIDX"},  {7, "GX_VA_TEX6MTXIDX"},  {8, "GX_VA_TEX7MTXIDX"},
    {9, "GX_VA_POS"},         {10, "GX_VA_NRM"},        {11, "GX_VA_CLR0"},
    {12, "GX_VA_CLR1"},       {13, "GX_VA_TEX0"},       {14, "GX_VA_TEX1"},
    {15, "GX_VA_TEX2"},       {16, "GX_VA_TEX3"},       {17, "GX_VA_TEX4"},
    {18, "GX_VA_TEX5"},       {19, "GX_VA_TEX6"},       {20, "GX_VA_TEX7"},
    {21, "GX_POS_MTX_ARRAY"}, {22, "GX_NRM_MTX_ARRAY"}, {23, "GX_TEX_MTX_ARRAY"},
    {24, "GX_LIGHT_ARRAY"},   {25, "GX_VA_NBT"},        {255, "GX_VA_NULL"}};

constexpr Name kChannels[] = {{0, "GX_COLOR0"},      {1, "GX_COLOR1"},     {2, "GX_ALPHA0"},
                              {3, "GX_ALPHA1"},      {4, "GX_COLOR0A0"},   {5, "GX_COLOR1A1"},
                              {6, "GX_COLOR_ZERO"},  {7, "GX_ALPHA_BUMP"}, {8, "GX_ALPHA_BUMPN"},
                              {255, "GX_COLOR_NULL"}};

std::string Find(std::span<const Name> names, const char* type, u32 value) {
  for (const Name& name : names) {
    if (name.value == value) return name.text;
  }
  // An unlisted value still leaves a trace in the log: 7 as a GXAttrType comes out as
  // "GXAttrType(7)".
  return fmt::format("{}({})", type, value);
}

}  // namespace

std::string NameOf(GXAttrType value) { return Find(kAttrTypes, "GXAttrType", value); }
std::string NameOf(GXCompType value) { return Find(kCompTypes, "GXCompType", value); }
std::string NameOf(GXCompCnt value) { return Find(kCompCounts, "GXCompCnt", value); }
std::string NameOf(GXAttr value) { return Find(kAttrs, "GXAttr", value); }
std::string NameOf(GXChannelID value) { return Find(kChannels, "GXChannelID", value); }

}  // namespace ochre
