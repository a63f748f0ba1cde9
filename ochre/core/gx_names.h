// Names of the graphics library's enumerations in log messages: fmt::format("{}", GX_VA_POS).
// Where several constants share a value, the name lists them all.
#pragma once

#include <fmt/format.h>

#include <string>

#include "gx/gx_enums.h"

namespace ochre {

std::string NameOf(GXAttrType value);
std::string NameOf(GXCompType value);
std::string NameOf(GXCompCnt value);
std::string NameOf(GXAttr value);
std::string NameOf(GXChannelID value);

// The name in the width and alignment that the replacement field asks for.
template <class Enum>
struct GxNameFormatter : fmt::formatter<fmt::string_view> {
  template <class Context>
  auto format(Enum value, Context& context) const {
    return fmt::formatter<fmt::string_view>::format(NameOf(value), context);
  }
};

}  // namespace ochre

template <>
struct fmt::formatter<GXAttrType> : ochre::GxNameFormatter<GXAttrType> {};
template <>
struct fmt::formatter<GXCompType> : ochre::GxNameFormatter<GXCompType> {};
template <>
struct fmt::formatter<GXCompCnt> : ochre::GxNameFormatter<GXCompCnt> {};
template <>
struct fmt::formatter<GXAttr> : ochre::GxNameFormatter<GXAttr> {};
template <>
struct fmt::formatter<GXChannelID> : ochre::GxNameFormatter<GXChannelID> {};
