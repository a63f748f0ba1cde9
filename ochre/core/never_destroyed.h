// A static object that outlives main: the process may end while a thread still decodes.
#pragma once

namespace ochre {

template <class T>
union NeverDestroyed {
  constexpr NeverDestroyed() : value() {}
  ~NeverDestroyed() {}
  T value;
};

}  // namespace ochre
