/* Reads the game off a disc image: ISO, WBFS, CISO, also cut into files, and uncompressed WIA, RVZ.
 *
 *   VodDisc* disc;
 *   if (vod_open("game.iso", key, &disc) != VOD_OK) puts(vod_last_error());
 *
 * Every read is decrypted and checked against the disc's hashes where it has them. One thread at a
 * time uses a disc; several discs don't mind each other.
 */
#pragma once

#include <stdint.h>

#ifdef __cplusplus
extern "C" {
#endif

typedef struct VodDisc VodDisc;

typedef enum VodStatus {
  VOD_OK,
  VOD_UNREADABLE,  /* the file is missing, or reading it failed */
  VOD_DAMAGED,     /* incomplete, contradictory, or a hash does not fit */
  VOD_UNSUPPORTED, /* has to be converted first, or is no disc at all */
  VOD_KEY_MISSING, /* encrypted, and no key was given */
  VOD_KEY_WRONG    /* the key does not open it */
} VodStatus;

/* `path` is UTF-8; `common_key` has 16 bytes, or is null. `*disc` is null after a failure. */
VodStatus vod_open(const char* path, const uint8_t* common_key, VodDisc** disc);
void vod_close(VodDisc* disc); /* null is fine */

/* The game's six letters, then the number of the disc and its revision. */
void vod_disc_id(const VodDisc* disc, uint8_t id[8]);

/* The bytes of the game's partition. A failed read leaves `out` in any state. */
uint64_t vod_size(const VodDisc* disc);
VodStatus vod_read(VodDisc* disc, uint64_t offset, void* out, uint64_t length);

/* What went wrong in this thread's last failed call, in words for the player. */
const char* vod_last_error(void);

#ifdef __cplusplus
}
#endif
