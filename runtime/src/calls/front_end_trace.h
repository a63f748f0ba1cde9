// Lines about the title module's movies, for finding out why one doesn't start. They are written
// only while OXBARROW_TRACE_KELVANE_MOVIE_CONTROL is set, and thinned out.
#pragma once

#include "cpu_context.h"

namespace FrontEndTrace {

inline constexpr u32 kModule = 3;

// Around each call of a function of that module, by its nominal address.
void BeforeCall(u32 nominal, const CpuContext& context);
void AfterCall(u32 nominal, const CpuContext& context);

// A call of that module into the main executable. False: not worth a line.
bool IsQuery(u32 site);
void QueryAnswered(u32 site, u32 target, u32 actor, const CpuContext& context);

}  // namespace FrontEndTrace
