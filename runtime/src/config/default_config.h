// What a new Config.toml holds.
#pragma once

extern const char* const kDefaultConfigText;
