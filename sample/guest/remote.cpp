// The remote's library.
#include "guest.h"

G(804D9138) { r(3) = 0; }
