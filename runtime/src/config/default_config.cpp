/*
 * Supplies a complete TOML configuration as one string constant, comments included. The include
 * also gives the constant external linkage: a const at namespace scope is local to its source file
 * unless an extern declaration comes first.
 */
#include "config/default_config.h"

// Quotes, parentheses and backslashes stand as typed in a raw string, so the double backslashes in
// the sample paths reach the file, where they are TOML's escape for one. The text begins right
// after the opening parenthesis, or the file would start with a blank line. A key belongs to the
// nearest header above it, which is what keeps enabled under [network] apart from enabled under
// [discord]. A key behind # doesn't exist for the parser until the mark is removed.
const char* const kDefaultConfigText = R"toml(# Oxbarrow user configuration
# Set paths.dvd_root to an extracted Drifmoor DATA directory.

[video]
widescreen = true
force_16_9 = false
resolution_multiplier = 1.0
frame_interpolation_fps = 0
display_mode = "windowed"
graphics_api = "auto"
skip_unready_pipelines = false
disable_copy_filter = true
show_fps = true
# Dolphin-style custom textures. When enabled, the renderer indexes
# texture_replacements/ next to this file at startup and substitutes
# any tex1_<W>x<H>_<hash>[_<tlut hash>]_<format>.dds or .png it finds
# there for the matching game texture. texture_dumps writes every
# unmatched texture to Cache/texture_dumps under the name a
# replacement would need. Both are read once, at startup.
texture_replacements = false
texture_dumps = false
# Antialiasing samples (1, 2, 4, 8; read at startup) and anisotropic
# filtering (0 = as the game requests, 2, 4, 8, 16).
msaa = 1
anisotropic_filtering = 0
# GX lighting evaluated per pixel instead of per vertex (smooth
# dynamic lights and specular; same formula). Applies at once.
per_pixel_lighting = false
# Load-time texture upscaling (Super-xBR, CPU, no files involved):
# 0 = off, 2 or 4. Only textures up to texture_upscale_max_size
# (128, 256, 512, 1024) on each side are processed.
texture_upscale = 0
texture_upscale_max_size = 256
# Sharpening (0.0 none .. 1.0 strong) applied to upscaled textures.
texture_upscale_sharpen = 0.0

[audio]
volume = 1.0
music_volume = 1.0
sound_effects_volume = 1.0
ui_volume = 1.0
voices_volume = 1.0
muted = false
attenuate_music_when_media_plays = false
# Runs the AX/DSP voice mix on its own thread, joined before the
# guest can observe it. Set to false to mix inline on the guest
# thread exactly as the runtime did before.
mix_worker = true

[network]
enabled = true

[discord]
# Rich Presence talks only to a locally-running Discord client.
# Tinselback supplies its official app ID automatically. Set this
# to Oxbarrow's Discord application ID for basic base-game presence.
enabled = true
# client_id = "123456789012345678"

[paths]
# dvd_root = "D:\\Drifmoor\\DATA"
# nand_root = "D:\\WiiNand"
# tinselback_root = "D:\\Tinselback\\Tinselback6"
# overlay_roots = ["D:\\Tinselback"]
)toml";
