// Shows a finished frame for a game that doesn't wait for retraces itself.
#pragma once

// Presents the open renderer frame and opens the next one. When the game comes twice within one
// retrace, waits for the next one first, and serves alarms and sound meanwhile.
void PresentPaced();
