// Keeps what the graphics library compiled, so that the next start need not compile it again.
//
// The library names each blob by a key and asks through two callbacks, from any thread. The blobs
// lie in `dawn_cache.db` in the cache folder, compressed and with a checksum: damaged ones count as
// absent. What no run used for 30 days goes. Any trouble with the file means slower starts only.
#pragma once

#include <cstddef>

#include "platform/types.h"

namespace ochre::webgpu {

// The size of the blob, 0 when there is none. Fills `value` when it has exactly that size; null
// only asks.
size_t load_from_cache(const void* key, size_t keySize, void* value, size_t valueSize, void*);
void store_to_cache(const void* key, size_t keySize, const void* value, size_t valueSize, void*);

// Writes down which blobs this run has used, which loads only remember.
void save_blob_ages();
// After the device is gone. A later use opens the file again.
void cache_shutdown();

struct BlobCacheStats {
  u64 lookups = 0;  // questions for a size
  u64 hits = 0;
  u64 stores = 0;
  u64 hitBytes = 0;
};
BlobCacheStats blob_cache_stats();  // any thread, never waits

}  // namespace ochre::webgpu
