/*
 * Performs quantized paired-single loads and stores whose width and GQR index are run-time values:
 * it reads the GQR from the current context and picks the matching template instance.
 */
#include "quantized_access.h"

#include "cpu_context_scope.h"

namespace {

u32 CurrentGqr(u32 index) {
  // Without a context there is no GQR to say how the data is stored.
  if (g_currentCpuContext == nullptr) std::abort();
  return g_currentCpuContext->gqr[index & 7];
}

}  // namespace

u64 PPC_PsqL(u32 address, u32 width, u32 index) {
  const u32 gqr = CurrentGqr(index);
  // Width is a template argument of the fallback, hence the branch; nonzero widths all select 1.
  return width == 0 ? PPC_PsqLStateFallback<0, false>(gqr, address)
                    : PPC_PsqLStateFallback<1, false>(gqr, address);
}

void PPC_PsqSt(u32 address, u64 value, u32 width, u32 index) {
  const u32 gqr = CurrentGqr(index);
  if (width == 0) {
    PPC_PsqStStateFallback<0, false>(gqr, address, value);
  } else {
    PPC_PsqStStateFallback<1, false>(gqr, address, value);
  }
}
