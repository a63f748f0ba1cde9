// What the renderer's cache files share: SQLite objects that undo themselves.
//
// Everything in such a file can be made again, so whatever is wrong with it costs time and never
// the run. A connection and its statements belong to one thread at a time.
#pragma once

#include <sqlite3.h>

#include <memory>
#include <span>
#include <string>
#include <type_traits>

#include "ochre/core/log.h"

namespace ochre::sqlite {

struct Deleter {
  void operator()(sqlite3* db) const { sqlite3_close_v2(db); }
  void operator()(sqlite3_stmt* statement) const { sqlite3_finalize(statement); }
};
using Connection = std::unique_ptr<sqlite3, Deleter>;
using Statement = std::unique_ptr<sqlite3_stmt, Deleter>;  // finalised before its connection

// All functions return SQLite's result code, or whether it went well; sqlite3_errmsg has the words.

// Creates the file when there is none. Another program that uses it is waited for, a little.
int open(const std::string& path, Connection& db);
// Lets one write while others read. Readers of the SQLite manual know these as pragmas.
int use_write_ahead_log(const Connection& db);
bool prepare(const Connection& db, const std::string& sql, Statement& statement);

// Runs SQL text. `row` is called for each row of its result.
template <class Row>
int exec(const Connection& db, const std::string& sql, Row&& row) {
  const auto call = [](void* target, int, char**, char**) {
    (*static_cast<std::remove_reference_t<Row>*>(target))();
    return 0;
  };
  return sqlite3_exec(db.get(), sql.c_str(), call, &row, nullptr);
}
int exec(const Connection& db, const std::string& sql);

// Empties a file that is no database, or a broken one, when that is what the last error says.
// Otherwise every start would fail on it. In place, since other programs may have it open. No
// statement may exist.
bool empty_if_damaged(const Connection& db, int error, Module log);

// Rows that can be made again carry the day of their last use, and go when nobody needed them for
// this long.
inline constexpr s64 kForgottenAfterDays = 30;
s64 today();  // days since 1970

// One use of a prepared statement, which is ready for the next one afterwards.
class Run {
 public:
  explicit Run(const Statement& statement) : statement_(statement.get()) {}
  ~Run() {
    sqlite3_reset(statement_);
    sqlite3_clear_bindings(statement_);
  }
  Run(const Run&) = delete;
  Run& operator=(const Run&) = delete;

  int Step() { return sqlite3_step(statement_); }
  // Of the row; empty for null. Valid until the next step.
  std::span<const u8> Blob(int column) const {
    const auto* const bytes = static_cast<const u8*>(sqlite3_column_blob(statement_, column));
    const auto size = static_cast<size_t>(sqlite3_column_bytes(statement_, column));
    return {bytes, bytes == nullptr ? 0 : size};
  }
  sqlite3_stmt* get() const { return statement_; }

 private:
  sqlite3_stmt* statement_;
};

// Writes that happen all or not at all. Rolls back unless committed.
class Transaction {
 public:
  Transaction(const Connection& db, Module log);
  ~Transaction();
  Transaction(const Transaction&) = delete;
  Transaction& operator=(const Transaction&) = delete;

  bool active() const { return active_; }  // false: it could not begin
  bool commit();

 private:
  const Connection& db_;
  Module log_;
  bool active_;
};

}  // namespace ochre::sqlite
