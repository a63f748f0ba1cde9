// Everything that the player sees and hears, made from formulas. Each function adds its pieces.
#pragma once

#include "tool/asset_pack.h"

void AddFont(AssetPack& pack);
void AddPictures(AssetPack& pack);
void AddIsland(AssetPack& pack);
void AddInstruments(AssetPack& pack);
void AddSong(AssetPack& pack);
void AddTables(AssetPack& pack);

AssetPack BuildArt();
