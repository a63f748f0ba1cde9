// Teaches SDL a controller that it doesn't know: the player presses each control when asked.
//
// The result works at once and is kept in gamecontrollerdb.txt. Main thread.
#pragma once

union SDL_Event;

namespace controller_mapping_wizard {

bool IsActive();
// Every event of the window. True: the wizard took it, so it means nothing else.
bool HandleSdlEvent(const SDL_Event& event);
void Draw();  // its window, once in each drawing pass

// The connected devices that need it, each with a button. Nothing when SDL knows them all.
void DrawSetupList();

}  // namespace controller_mapping_wizard
