/*
 * Reports the strap screen as seen without looking at input.
 */
#include "drifmoor/engine/functions.h"

u32 StrapScene__CheckInput_Skip() { return 1; }
