// A picture of everything that the graphics library draws.
#pragma once

// Shows it for a second, 60 times, and reports how long that took.
void ShowPictures();
