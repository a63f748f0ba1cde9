// What lies on the game's disc.
#pragma once

// Keeps a piece of the disc's first file as "from_disc.bin", and reports an unpacked text.
void ReadDisc();

// Unpacks a damaged file.
void UnpackDamage();
