// All patch sets of this run as one.
#pragma once

#include "disc/patch_set.h"

// Loads them when needed. Any thread.
const PatchSet& LoadedPatches();
