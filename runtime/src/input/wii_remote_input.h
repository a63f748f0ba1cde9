// The console's own remotes, connected to this machine: alone, with a Nunchuk or with a Classic
// Controller. SDL opens them; a port is SDL's player index, 0 to 3. Main thread.
#pragma once

#include "input/kpad_sample.h"
#include "pad.h"

namespace WiiRemoteInput {

// ---- Connecting ----

// Tells SDL whether to open them. Before the renderer starts SDL.
void ConfigureSdlHints(bool enabled);
// Once a frame: looks for remotes and takes a running calibration further.
void Poll();
void RescanNow();
bool IsScanning();
u32 ScanCount();
bool PeriodicRescanEnabled();

// ---- What is there ----

Kind KindForName(const char* name);
Kind KindForPort(u32 port);
// The same, bridging short losses of the connection.
Kind EffectiveKind(u32 port);
bool IsRemoteChannel(u32 port);  // a remote, with or without an extension

// ---- Reading ----

// False: no remote. A remote that was just lost gives its last acceleration and no buttons.
bool ReadKpadSample(u32 port, KpadSample& out);
void FillGraceSample(u32 port, Kind kind, KpadSample& out);
// The acceleration in g as SDL has it, and as the console has it.
bool ReadAccelDebug(u32 port, f32 (&sdl)[3], f32 (&kpad)[3]);
// A Classic Controller's stick as the console reads it, from SDL's driver and from the system's;
// and a raw pair as a direction of at most length 1.
int ClassicStickRaw(s16 value, bool invert);
int KernelClassicStickRaw(s16 value, bool invert);
void ClassicStickFloat(const s16* raw, f32 (&out)[2]);
// Ports that hold remotes read as empty.
void HideRemotesFromPad(PADStatus* status, u32 count);

// ---- Calibrating the acceleration: the remote lies flat and still for 90 polls ----

struct AccelOffset {
  f64 x, y, z;  // in g, as SDL has it
  bool valid;   // false: no remote, and the others are not set
};
void StartAccelCalibration(u32 port);
void ClearAccelCalibration(u32 port);
AccelOffset ReadAccelOffset(u32 port);
bool IsAccelCalibrating(u32 port);
f32 AccelCalibrationProgress();  // 0 to 1
// The last result for the remote that is still there; null: none.
const char* AccelCalibrationMessage(u32 port);

}  // namespace WiiRemoteInput
