#include "ochre/database/sqlite.h"

#include <ctime>

namespace ochre::sqlite {
namespace {

// Writers hold the lock for a few milliseconds; the rest is for a slow disc.
constexpr int kBusyMilliseconds = 2000;

}  // namespace

int open(const std::string& path, Connection& db) {
  sqlite3* opened = nullptr;
  const int code = sqlite3_open(path.c_str(), &opened);
  db.reset(opened);  // holds the reason when it failed
  if (code == SQLITE_OK) sqlite3_busy_timeout(opened, kBusyMilliseconds);
  return code;
}

int use_write_ahead_log(const Connection& db) {
  // Of two programs that switch a new file at the same time SQLite refuses one without waiting.
  constexpr int kPause = 5;
  int code = SQLITE_BUSY;
  for (int waited = 0; code == SQLITE_BUSY && waited < kBusyMilliseconds; waited += kPause) {
    if (waited != 0) sqlite3_sleep(kPause);
    code = exec(db, "PRAGMA journal_mode=WAL; PRAGMA synchronous=NORMAL;");
  }
  return code;
}

bool prepare(const Connection& db, const std::string& sql, Statement& statement) {
  sqlite3_stmt* prepared = nullptr;
  const int code =
      sqlite3_prepare_v3(db.get(), sql.c_str(), -1, SQLITE_PREPARE_PERSISTENT, &prepared, nullptr);
  statement.reset(prepared);
  return code == SQLITE_OK;
}

s64 today() { return std::time(nullptr) / 86'400; }

int exec(const Connection& db, const std::string& sql) {
  return sqlite3_exec(db.get(), sql.c_str(), nullptr, nullptr, nullptr);
}

bool empty_if_damaged(const Connection& db, int error, Module log) {
  const int kind = error & 0xFF;
  if (kind != SQLITE_CORRUPT && kind != SQLITE_NOTADB) return false;
  exec(db, "ROLLBACK");  // of whatever met the damage
  sqlite3_db_config(db.get(), SQLITE_DBCONFIG_RESET_DATABASE, 1, nullptr);
  const int result = exec(db, "VACUUM");
  sqlite3_db_config(db.get(), SQLITE_DBCONFIG_RESET_DATABASE, 0, nullptr);
  const char* const file = sqlite3_db_filename(db.get(), "main");
  if (result == SQLITE_OK) {
    log.report(OCHRE_LOG_WARNING, "'{}' was damaged and is started anew", file);
  } else {
    log.report(OCHRE_LOG_ERROR, "'{}' is damaged and can't be emptied ({}); delete it", file,
               sqlite3_errmsg(db.get()));
  }
  return result == SQLITE_OK;
}

Transaction::Transaction(const Connection& db, Module log)
    : db_(db), log_(log), active_(exec(db, "BEGIN IMMEDIATE") == SQLITE_OK) {
  if (!active_)
    log_.report(OCHRE_LOG_ERROR, "Failed to start transaction: {}", sqlite3_errmsg(db_.get()));
}

Transaction::~Transaction() {
  // Some errors, a full disc among them, have rolled back already.
  if (!active_ || sqlite3_get_autocommit(db_.get()) != 0) return;
  if (exec(db_, "ROLLBACK") != SQLITE_OK) {
    log_.report(OCHRE_LOG_ERROR, "Failed to roll back transaction (uh oh?): {}",
                sqlite3_errmsg(db_.get()));
  }
}

bool Transaction::commit() {
  if (!active_) return false;
  if (exec(db_, "COMMIT") != SQLITE_OK) {
    log_.report(OCHRE_LOG_ERROR, "Failed to commit transaction: {}", sqlite3_errmsg(db_.get()));
    return false;
  }
  active_ = false;
  return true;
}

}  // namespace ochre::sqlite
