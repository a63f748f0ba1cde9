// Functions of the game's engine, as its code calls them. Those with a CpuContext find their
// arguments in r3 upwards.
//
// Threads: main thread.
#pragma once

#include "cpu_context.h"

extern "C" {

// ---- Flat layouts: a rectangle with textures and a colour for each corner
void nw4r__lyt__detail__DrawQuad_800847c0(CpuContext* context);  // base point, size, number of
                                                                 // textures, their coordinates,
                                                                 // colours or 0
void nw4r__lyt__detail__DrawQuad_80084d20(CpuContext* context);  // the same, alpha for all of it

// ---- Drawing
void EGG__DrawGX__SetVtxState_HLE(u32 state);  // the vertices of a kind of debug shape, 0 to 13
void EGG__LightTexture__SetupTevFinish_HLE_8022e2bc(CpuContext* context);  // light texture
void EGG__AsyncDisplay__endRender_HLE_8020ff9c(CpuContext* context);

// ---- The first screen, which asks for the remote's wrist strap
u32 StrapScene__CheckInput_Skip();  // 1: the player has seen it

// ---- Background tasks
// Runs tasks of a thread (r3) as they arrive, for ever.
void TaskThread_run_HLE_80242d7c(CpuContext* context);

}  // extern "C"
