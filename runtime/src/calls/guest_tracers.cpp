/*
 * Writes lines to stderr about what the guest does with movies, video decoding, resource streams,
 * NAND usage and Mii lookups. Each tracer has an environment variable that switches it on, read
 * once at its first call, and then asks a static line budget before it looks at guest memory for
 * its line. The movie and video tracers take their values from the guest's registers, so they
 * depend on being called right at a function's entry or return; the others are handed theirs as
 * arguments.
 */
#include <fmt/format.h>

#include <bit>
#include <cstdlib>
#include <iostream>
#include <iterator>

#include "cpu_context_scope.h"
#include "diagnostics/trace_budget.h"
#include "guest_memory.h"
#include "trace_hooks.h"

namespace {

bool IsSet(const char* variable) { return std::getenv(variable) != nullptr; }

void Write(std::string_view subsystem, const std::string& line) {
  // Flushed at once, so the line is out even if the process dies right afterwards.
  std::cerr << fmt::format("[{}] {}\n", subsystem, line) << std::flush;
}

u32 Word(u32 address) { return Memory::Read32(address); }
// For addresses that may point anywhere: one outside guest memory shows as 0 instead of being
// read.
u32 WordOrZero(u32 address) { return Memory::Contains(address, 4) ? Word(address) : 0; }

// A budget of lines for each function, the last one for all that aren't named.
template <size_t kNamed, u32 kLines>
class FunctionBudgets {
 public:
  constexpr explicit FunctionBudgets(const u32 (&functions)[kNamed]) {
    for (size_t i = 0; i < kNamed; ++i) functions_[i] = functions[i];
  }
  // An unnamed function runs the search to its end and lands on place kNamed. With three named
  // functions they use budgets 0 to 2, and all others share budget 3.
  bool Take(u32 function) {
    size_t place = 0;
    while (place < kNamed && functions_[place] != function) ++place;
    return lines_[place].Take();
  }

 private:
  // Gives the budget a default constructor, which the array below needs.
  struct Budget : TraceBudget {
    constexpr Budget() : TraceBudget(kLines) {}
  };
  u32 functions_[kNamed] = {};
  Budget lines_[kNamed + 1];
};

// ---- The film decoder

constexpr u32 kFrameFunction = 0x803540A8;

// Narrows the frame function's lines to one frame, given as a decimal number. With "300" its entry
// is traced only while the decoder's word at 0x44 is 300, and its returns not at all, since r3
// need not hold the decoder by then. Without the variable, and for other functions, everything
// passes.
bool IsWantedFrame(const CpuContext& context, u32 function, bool returns) {
  const char* const frame = std::getenv("OXBARROW_TRACE_KELVANE_VIDEO_FRAMES");
  if (!frame || function != kFrameFunction) return true;
  const u32 decoder = context.gpr[3];
  return !returns && decoder != 0 && Word(decoder + 0x44) == std::strtoul(frame, nullptr, 10);
}

void TraceDecoder(u32 decoder, const CpuContext& context) {
  // The 316 bytes cover the furthest field read below, which ends at 0x128 + 4 = 300.
  Memory::GetPointer(decoder, 316);  // throws when it isn't one
  const auto word = [decoder](u32 offset) { return Word(decoder + offset); };
  const u32 io = word(0xB0);
  Write("runtime",
        fmt::format("[kelvane-video-object] address=0x{:x} frames={} components={} read={} "
                    "loaded={} decode_frame={} decode_index={} requested={} buffered={} state={} "
                    "time={:g} interval={:g} dt={:g} io=0x{:x}",
                    decoder, word(0x44), word(0x60), word(0xE0), word(0xB4), word(0xE4), word(0xEC),
                    word(0x128), word(0xFC), word(0x118), std::bit_cast<f32>(word(0x120)),
                    std::bit_cast<f32>(word(0x11C)), FprDouble(context, 1), io));
  if (io == 0) return;
  const u32 methods = Word(io);
  // The word at 0x14 is the sixth entry of the table that the object's first word points to.
  Write("runtime",
        fmt::format("[kelvane-video-io] address=0x{:x} vtable=0x{:x} ready_method=0x{:x}", io,
                    methods, Word(methods + 0x14)));
}

}  // namespace

void KelvaneTraceMovieControl(CpuContext* context, u32 function) {
  constexpr u32 kWithEvent = 0x80259474;
  static const bool s_on = IsSet("OXBARROW_TRACE_KELVANE_MOVIE_CONTROL");
  static constinit FunctionBudgets<3, 256> s_lines({kWithEvent, 0x80259978, 0x802598B0});
  if (!s_on || !s_lines.Take(function)) return;
  const u32 actor = context->gpr[3];
  // 404 bytes reach exactly to the end of the movie pointer at 0x190, the last field of the actor
  // that is read.
  Memory::GetPointer(actor, 404);
  const u32 movie = Word(actor + 0x190);
  const auto ofMovie = [movie](u32 offset) { return movie != 0 ? Word(movie + offset) : 0; };
  Write(
      "runtime",
      fmt::format("[kelvane-movie-control] function=0x{:x} actor=0x{:x} movie=0x{:x} "
                  "event=0x{:x} actor_flags=0x{:x} current=0x{:x} lr=0x{:x} loading={} state={} "
                  "frames={}",
                  function, actor, movie, function == kWithEvent ? Word(context->gpr[5] + 0x18) : 0,
                  Word(actor + 0x38), Word(context->gpr[13] - 0x3164), context->lr, ofMovie(0xC0),
                  ofMovie(0x118), ofMovie(0x44)));
}

void KelvaneTraceVideo(CpuContext* context, u32 function, bool returns) {
  constexpr u32 kInitialised = 0x8067E580;
  using Budgets = FunctionBudgets<3, 64>;
  static const bool s_on = IsSet("OXBARROW_TRACE_KELVANE_VIDEO");
  // One set of budgets for entries and one for returns, picked by the bool as index, so neither
  // can use up the other's lines. The frame function is not among the named ones and draws on the
  // shared budget.
  static constinit Budgets s_lines[] = {Budgets({0x804EE4A8, 0x804EB174, 0x80353F70}),
                                        Budgets({0x804EE4A8, 0x804EB174, 0x80353F70})};
  // The wanted frame is tested before the budget is asked, so that frames passed over cost no
  // lines.
  if (!s_on || !IsWantedFrame(*context, function, returns) || !s_lines[returns].Take(function)) {
    return;
  }
  const u32* const gpr = context->gpr;
  Write("runtime",
        fmt::format("[kelvane-video-call] address=0x{:x} phase={} r3=0x{:x} r4=0x{:x} r5=0x{:x} "
                    "r6=0x{:x} r7=0x{:x} lr=0x{:x} hid2=0x{:x} gqr2=0x{:x} initialized={:x}",
                    function, returns ? "return" : "enter", gpr[3], gpr[4], gpr[5], gpr[6], gpr[7],
                    context->lr, context->hid2, context->gqr[2], Word(kInitialised)));
  if (function == kFrameFunction && !returns && gpr[3] != 0) TraceDecoder(gpr[3], *context);
}

void KelvaneTraceResourceStream(u32 phase, u32 stream, u32 source, u32 length, u32 destination,
                                u32 limit) {
  static const bool s_on = IsSet("OXBARROW_TRACE_KELVANE_RESOURCE");
  static constinit TraceBudget s_lines(384);
  // The budget is asked first, so a stream outside guest memory uses up a line without writing
  // one.
  if (!s_on || !s_lines.Take() || !Memory::Contains(stream, 40)) return;
  const auto word = [stream](u32 offset) { return Word(stream + offset); };
  Write("runtime",
        fmt::format("[kelvane-resource-stream] phase={} stream=0x{:x} cursor=0x{:x} end=0x{:x} "
                    "output_cursor=0x{:x} input=0x{:x} resident=0x{:x} blocks=0x{:x} source=0x{:x} "
                    "length=0x{:x} destination=0x{:x} limit=0x{:x} source_word=0x{:x}",
                    phase, stream, word(0), word(4), word(8), word(0x10), word(0x14), word(0x18),
                    source, length, destination, limit, WordOrZero(source)));
}

void KelvaneTraceNandUsage(u32 phase, u32 source, u32 destination, u32 bytes) {
  static const bool s_on = IsSet("OXBARROW_TRACE_KELVANE_NAND");
  static constinit TraceBudget s_lines(48);
  if (!s_on || !s_lines.Take()) return;
  Write("nand", fmt::format("[kelvane-nand-sdk] phase={} source=0x{:x} destination=0x{:x} "
                            "bytes=0x{:x} source_word=0x{:x} destination_word=0x{:x}",
                            phase, source, destination, bytes, WordOrZero(source),
                            destination != 0 ? WordOrZero(destination) : 0));
}

void KelvaneTraceMiiLookup(u32 index, u32 result) {
  static const bool s_on = IsSet("OXBARROW_TRACE_KELVANE_MII");
  static constinit TraceBudget s_lines(256);
  if (!s_on || !s_lines.Take()) return;
  // A lookup without a usable result still gets its line, with zeros for the fields.
  const bool valid = result != 0 && Memory::Contains(result, 74);
  const auto word = [&](u32 offset) { return valid ? Word(result + offset) : 0; };
  Write(
      "nand",
      fmt::format("[kelvane-mii-lookup] index={} result=0x{:x} id0=0x{:x} id1=0x{:x} name0=0x{:x}",
                  index, result, word(0x18), word(0x1C), word(2)));
}
