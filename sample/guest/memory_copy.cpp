#include "guest.h"

// memcpy(r3 to, r4 from, r5 length)
G(80004000) {
  for (u32 i = 0; i < r(5); ++i) stb(r(3) + i, lbz(r(4) + i));
}
