// The file of remembered pipelines, `pipeline_cache.db` in the pipeline cache folder.
//
// A row is a pipeline's key, byte for byte, with its hash and the frame that first needed it. What
// comes back is checked: damaged rows are never compiled. For one thread.
//
// Every function that returns false has said why, and the file is done for this run.
#pragma once

#include <span>

#include "ochre/database/sqlite.h"
#include "ochre/pipeline/pipeline_cache_write.h"

namespace ochre::gfx {

inline constexpr u32 kPipelineCacheSchema = 1;
// The result code of looking for it.
int has_pipeline_cache_schema(const sqlite::Connection& db, bool& found);

class PipelineCacheFile {
 public:
  // Creates it when there is none, and brings older rows into today's form.
  bool Open();
  // Queues stored pipelines with the registry in the order of their first use, `most` of each
  // family.
  bool QueueStored(u32 most);
  // All or none. A row that is there already only ever moves to an earlier frame.
  bool Write(std::span<const PipelineCacheWrite> rows);

 private:
  const char* Reason() const { return sqlite3_errmsg(db_.get()); }
  bool Fail(const char* what);
  bool GiveUp(int code);

  bool EnsureSchema();
  int Delete(const std::string& condition);
  int WriteRow(const PipelineCacheWrite& row);
  bool MigrateVersion(u32 version);
  template <class Family>
  bool Prune(const char* failure);
  template <class Family>
  bool Queue(u32 most);
  bool PruneUnneeded();

  sqlite::Connection db_;
  sqlite::Statement load_, upsert_, touch_;
};

}  // namespace ochre::gfx
