// The console's PAD library over the machine's gamepads, extended for a host program: controllers
// and their ports, reading, mappings, rumble, lights and sensors.
//
// A port is 0 to 3, a controller index counts the connected controllers; indices are stable while
// none comes or goes. SDL's numbers stand for gamepad buttons, axes, sensors and types. Everything
// belongs to the thread that polls events, except PADBlockInput. Nothing here fails: a port without
// a controller gives 0, false, null or -1.
#pragma once

#include "platform/types.h"

struct SDL_Gamepad;

inline constexpr u32 kPadPorts = 4;

enum PadButton : u16 {
  PAD_BUTTON_LEFT = 0x0001,
  PAD_BUTTON_RIGHT = 0x0002,
  PAD_BUTTON_DOWN = 0x0004,
  PAD_BUTTON_UP = 0x0008,
  PAD_TRIGGER_Z = 0x0010,
  PAD_TRIGGER_R = 0x0020,
  PAD_TRIGGER_L = 0x0040,
  PAD_BUTTON_A = 0x0100,
  PAD_BUTTON_B = 0x0200,
  PAD_BUTTON_X = 0x0400,
  PAD_BUTTON_Y = 0x0800,
  PAD_BUTTON_START = 0x1000,
};

// The directions of both sticks, and the triggers.
enum PadAxis : u16 {
  PAD_AXIS_LEFT_X_POS = 0,
  PAD_AXIS_LEFT_X_NEG = 1,
  PAD_AXIS_LEFT_Y_POS = 2,
  PAD_AXIS_LEFT_Y_NEG = 3,
  PAD_AXIS_RIGHT_X_POS = 4,
  PAD_AXIS_RIGHT_X_NEG = 5,
  PAD_AXIS_RIGHT_Y_POS = 6,
  PAD_AXIS_RIGHT_Y_NEG = 7,
  PAD_AXIS_TRIGGER_L = 8,
  PAD_AXIS_TRIGGER_R = 9,
};
inline constexpr u32 kPadButtonSlots = 12;
inline constexpr u32 kPadAxisSlots = 10;

enum PadMotorCommand : u32 {
  PAD_MOTOR_STOP = 0,
  PAD_MOTOR_RUMBLE = 1,
  PAD_MOTOR_STOP_HARD = 2,
};

struct PADStatus {
  u16 buttonBits;             // PadButton
  s8 mainStickX, mainStickY;  // -127..127, right and up positive
  s8 cStickX, cStickY;
  u8 leftTrigger, rightTrigger;
  u8 analogA, analogB;  // always 0
  s8 err;               // -1: nothing is connected
  u32 extraButtons;     // buttons that the console's pad lacks, from bit 13 up
};

// A native code is an SDL gamepad button (0..25), an axis used as a button, or PAD_NATIVE_NONE:
//   0x10000 | threshold in percent << 8 | 0x80 for the negative half | axis
inline constexpr u32 PAD_NATIVE_NONE = 0xFFFFFFFF;

struct PADButtonMapping {
  u32 nativeButton;
  u16 padButton;  // one PadButton
};

struct PADAxisMapping {
  s32 nativeAxis;  // -1: reads nativeButton instead
  s32 sign;        // 1: the axis' positive half; -1: the negative one
  s32 nativeButton;
  u16 padAxis;  // PadAxis
};

// Raw axis units, 0..32767. The switches count as on when they are exactly 1.
struct PADDeadZones {
  u8 triggerEmulation;  // a trigger beyond its threshold also presses L or R
  u8 deadZonesEnabled;
  u16 stickDeadZone;
  u16 cStickDeadZone;
  u16 leftTriggerThreshold;
  u16 rightTriggerThreshold;
};

// A key is an SDL scancode, -1 for none, or -2 to -6 for the mouse buttons left, middle, right,
// first and second extra.
struct PADKeyButtonBinding {
  s32 key;
  u16 padButton;
};
struct PADKeyAxisBinding {
  s32 key;
  u16 padAxis;
};

struct PADDefaultMapping {
  PADButtonMapping buttons[kPadButtonSlots];
  PADAxisMapping axes[kPadAxisSlots];
};

struct PADNativeAxis {
  s32 nativeAxis;  // -1: none
  s32 sign;
};

extern "C" {

// ---- Controllers and ports ----

u32 PADCount();
const char* PADGetNameForControllerIndex(u32 index);
SDL_Gamepad* PADGetSDLGamepadForIndex(u32 index);
const char* PADGetName(s32 port);
s32 PADGetIndexForPort(s32 port);
// Both are remembered for later runs. The first takes the port's controller off it.
void PADSetPortForIndex(u32 index, u32 port);
void PADClearPort(s32 port);

// ---- Reading ----

u32 PADInit();  // 1
void PADSetSpec(u32 spec);
void PADSetAnalogMode(u32 mode);
u32 PADReset(u32 channels);        // 1
u32 PADRecalibrate(u32 channels);  // 1
// Fills four records. Bit 0x80000000 >> port is set for every controller that can rumble.
u32 PADRead(PADStatus* status);
// Limits sticks to the range that games expect of the console's pad: an octagon, or a circle.
void PADClamp(PADStatus* status);
void PADClampCircle(PADStatus* status);
// Blocked ports read as untouched. What is held when a block ends counts once it was released. Any
// thread.
void PADBlockInput(bool block);

// ---- Device functions ----

void PADControlMotor(s32 port, u32 command);  // PadMotorCommand
void PADControlAllMotors(const u32* commands);
bool PADSetRumbleIntensity(s32 port, u16 low, u16 high);
bool PADGetRumbleIntensity(s32 port, u16* low, u16* high);
bool PADSupportsRumbleIntensity(s32 port);
// Reaches the light at the next PADRead.
bool PADSetColor(s32 port, u8 red, u8 green, u8 blue);
bool PADGetColor(s32 port, u8* red, u8* green, u8* blue);
bool PADSetSensorEnabled(s32 port, s32 sensor, bool enabled);
bool PADHasSensor(s32 port, s32 sensor);
bool PADGetSensorData(s32 port, s32 sensor, f32* data, s32 count);
// SDL's power state. The fraction is -1 when it is not known.
s32 PADGetBatteryState(s32 port, f32* fraction);
u32 PADGetControllerType(s32 port);
u32 PADGetControllerTypeForIndex(u32 index);  // also 12: a GameCube pad of the later console
void PADGetVidPid(s32 port, u32* vendor, u32* product);
bool PADIsGCAdapter(s32 port);

// ---- Mappings: changed in memory, kept by PADSerializeMappings ----

PADButtonMapping* PADGetButtonMappings(s32 port, u32* count);     // 12
PADButtonMapping* PADGetAltButtonMappings(s32 port, u32* count);  // 12; never stored here
PADAxisMapping* PADGetAxisMappings(s32 port, u32* count);         // 10
// Each replaces the slot of the same PAD button or axis.
void PADSetButtonMapping(s32 port, PADButtonMapping mapping);
void PADSetAltButtonMapping(s32 port, PADButtonMapping mapping);
void PADSetAllButtonMappings(u32 port, const PADButtonMapping* mappings);
void PADSetAxisMapping(s32 port, const PADAxisMapping* mapping);
void PADSetAllAxisMappings(u32 port, const PADAxisMapping* mappings);
PADDeadZones* PADGetDeadZones(s32 port);
void PADRestoreDefaultMapping(s32 port);
void PADSerializeMappings();
// For one PADGetControllerTypeForIndex; before PADInit only.
void PADSetDefaultMapping(const PADDefaultMapping* mapping, u32 type);

// ---- Keys that replace a port's controller ----

// Null unless the port listens to keyboard and mouse.
PADKeyButtonBinding* PADGetKeyButtonBindings(u32 port, u32* count);  // 12
PADKeyAxisBinding* PADGetKeyAxisBindings(u32 port, u32* count);      // 10
bool PADSetKeyButtonBinding(u32 port, PADKeyButtonBinding binding);
bool PADSetKeyButtonBindings(u32 port, const PADKeyButtonBinding* bindings);
bool PADSetKeyAxisBinding(u32 port, PADKeyAxisBinding binding);
bool PADSetKeyAxisBindings(u32 port, const PADKeyAxisBinding* bindings);
void PADSetKeyboardActive(u32 port, bool active);
void PADClearKeyBindings(u32 port);

// ---- Names, and what is being pressed ----

const char* PADGetButtonName(u16 padButton);
const char* PADGetAxisName(u16 padAxis);
const char* PADGetAxisDirectionLabel(u16 padAxis);
const char* PADGetNativeButtonName(s32 button);
const char* PADGetNativeAxisName(s32 axis);
s32 PADGetNativeButtonPressed(s32 port);
PADNativeAxis PADGetNativeAxisPulled(s32 port);
}
