/*
 * Declares the game functions, so that the registration can take their addresses.
 */
#pragma once
#include "guest_dispatch.h"
extern "C" void func_80006320(CpuContext*);
extern "C" void func_80012000(CpuContext*);
