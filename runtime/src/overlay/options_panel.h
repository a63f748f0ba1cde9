// The panel with all settings, F1: a tab for each subject, in a file of its own. Main thread.
#pragma once

namespace settings_overlay {

inline constexpr const char* kMaker = "the Oxbarrow team";

// At the program's start the environment may open it.
void OpenRequestedTab();

// Once in each drawing pass; nothing while it is closed.
void DrawKelvaneOptionsPanel();

// Tells the player once when changes can't be saved any more. In each drawing pass, whether the
// panel is open or not.
void ReportUnsavedChanges();

void DrawVideoTab();
void DrawControlsTab();
void DrawAudioTab();
void DrawPerformanceTab();
void DrawInfoTab();
void DrawDiagnosticsTab();

// The file dialog stands beside the game; its answer may come in any later pass.
void StoreChosenDiscImage();

}  // namespace settings_overlay
