// Passes the plain values of guest code on to a host function, each converted to the type that the
// host function declares: a number that means yes or no becomes a bool, an enumeration gets its
// type, narrower integers lose their upper bits.
//
//   PlainCall(GXSetZMode, compare, function, update);
//
// A library with records of its own adds a FromGuest for them beside its functions.
#pragma once

#include <type_traits>

#include "platform/types.h"

// What a guest value becomes as a parameter of type `To`.
template <typename To>
struct FromGuest {
  static To Convert(u32 value) {
    static_assert(std::is_integral_v<To> || std::is_enum_v<To>, "needs a FromGuest of its own");
    if constexpr (std::is_same_v<To, bool>) return value != 0;
    return static_cast<To>(value);
  }
};
template <>
struct FromGuest<f32> {
  static f32 Convert(f32 value) { return value; }
};

template <typename Result, typename... Parameters, typename... Arguments>
Result PlainCall(Result (*function)(Parameters...), Arguments... arguments) {
  static_assert(((std::is_same_v<Parameters, f32> == std::is_same_v<Arguments, f32>)&&...),
                "integers and floats travel in different registers");
  return function(FromGuest<Parameters>::Convert(arguments)...);
}
