/*
 * Counts each check and, when one fails, prints it; only the first failure's id and value stay in
 * the result block.
 */
#include "result_block.h"
#include "sample_calls.h"

// r3 = id, r4 = value, r5 = expected value
G(80012060) {
  const Frame frame(c, 0x20);
  sw(Result::kChecksRun, lw(Result::kChecksRun) + 1);
  if (r(4) == r(5)) return;
  if (lw(Result::kChecksFailed) == 0) {
    sw(Result::kFirstFailed, r(3));
    sw(Result::kFirstFailedValue, r(4));
  }
  sw(Result::kChecksFailed, lw(Result::kChecksFailed) + 1);
  Print(c, kCheckText, r(3), r(4));
}
