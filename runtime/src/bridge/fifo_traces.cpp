/*
 * Prints selected stream values, viewport loads and letter draws to stderr and writes the font's
 * inputs to files, each behind an environment variable that is read once. Binding a texture of 64
 * by 80 sets a flag that nothing here clears, and from then on the font value and raw draw traces
 * run. The file dumps ignore that flag and test the image register instead. Counters and budgets
 * hold for the whole process; only unusual viewport loads are printed without a limit.
 */
#include "bridge/fifo_traces.h"

#include <bit>
#include <cstdio>
#include <cstdlib>
#include <fstream>
#include <stdexcept>
#include <string>

#include "bridge/bp_registers.h"
#include "bridge/tlut_memory.h"
#include "cpu_context_scope.h"
#include "diagnostics/trace_budget.h"
#include "guest_memory.h"
#include "memory/executable_ranges.h"
#include "ochre.h"
#include "platform/big_endian.h"

namespace GxStream {
namespace {

constexpr u32 kFontWidth = 64, kFontHeight = 80;
// Width less one in bits 0 to 9, height less one in bits 10 to 19: 63 | 79 << 10 = 0x13C3F.
constexpr u32 kFontSize = 0x13C3F;     // as an image register's low 20 bits
constexpr u32 kFontImage0 = 0x813C3F;  // with its format, C4
// What one letter takes: the header, then four vertices of 20 bytes.
constexpr u32 kLetterPacket = 83, kLetterHeader = 3;

const bool& TracesValues() {
  static const bool enabled = std::getenv("OXBARROW_TRACE_KELVANE_FIFO") != nullptr;
  return enabled;
}

bool g_kelvaneFontFifoTraceArmed = false;

// 0 when no guest context is current, so a trace line can be printed outside guest code too.
u32 CallerLr() { return g_currentCpuContext ? g_currentCpuContext->lr : 0; }

const char* FontDumpPrefix() {
  static const char* prefix = std::getenv("OXBARROW_DUMP_FONT_TEXTURE");
  return prefix;
}

bool IsLetter(u32 packetBytes, u32 vertices) {
  return packetBytes == kLetterPacket && vertices == 4;
}

void WriteFile(const std::string& path, const u8* bytes, u32 count) {
  std::ofstream file(path, std::ios::binary | std::ios::trunc);
  if (!file) throw std::runtime_error("Cannot write private font diagnostic");
  // The flush forces buffered bytes out before the second check; left to the destructor, a full
  // disk would go unnoticed.
  file.write(reinterpret_cast<const char*>(bytes), count).flush();
  if (!file) throw std::runtime_error("Incomplete private font diagnostic");
}

}  // namespace

bool TracesActive() { return TracesValues() || g_kelvaneFontFifoTraceArmed; }

void NoteValue(u32 value, u32 width) {
  if (TracesValues()) {
    static u32 sequence = 0;
    if (sequence < 4096) {
      std::fprintf(stderr, "[gx] [kelvane-fifo-write] seq=%u width=%u value=0x%x\n", sequence++,
                   width, value);
    }
  }
  // Counts separately from the trace above, so with both switched on a value is printed twice.
  if (g_kelvaneFontFifoTraceArmed) {
    static u32 sequence = 0;
    if (sequence < 8192) {
      std::fprintf(
          stderr, "[gx] [kelvane-font-fifo-write] seq=%u width=%u value=0x%x active=0x%x lr=0x%x\n",
          sequence++, width, value, RecompMod::CurrentTranslatedExecutionAddress(), CallerLr());
    }
  }
}

void NoteXfLoad(const u8* packet) {
  static const bool enabled = std::getenv("OXBARROW_TRACE_KELVANE_MII") != nullptr;
  constexpr u16 kViewport = 0x101A;
  // The packet is a command byte, the word count less one, the first register's address and then
  // the words, which start at byte 5.
  if (!enabled || LoadBigEndian<u16>(packet + 3) != kViewport) return;
  const u32 words = LoadBigEndian<u16>(packet + 1) + 1u;
  const u32 scaleX = LoadBigEndian<u32>(packet + 5);
  const u32 scaleY = words > 1 ? LoadBigEndian<u32>(packet + 9) : 0;
  // Later only the strange ones: half a pixel, or more than any screen.
  const bool usual = scaleX >= 0x3F000000 && scaleX <= 0x45000000;
  static TraceBudget trace(16);
  // Positive floats sort like their bits, here from 0.5 to 2048; a negative scale has the top bit
  // set and counts as strange. Take comes first, so usual loads spend the budget as well.
  if (!trace.Take() && usual) return;
  std::fprintf(stderr,
               "[gx] [kelvane-viewport-packet] words=%u active=0x%x lr=0x%x sx=0x%x sy=0x%x\n",
               words, RecompMod::CurrentTranslatedExecutionAddress(), CallerLr(), scaleX, scaleY);
}

void NoteRawDraw(const u8* packet, u32 packetBytes, u32 vertices) {
  static TraceBudget trace(256);
  // The budget is asked last, so only letters seen after the font was bound spend it.
  if (!g_kelvaneFontFifoTraceArmed || !IsLetter(packetBytes, vertices) || !trace.Take()) return;
  std::fputs("[gx] [kelvane-font-packet-tail-before] ", stderr);
  // Bytes 63 to 82 of the 83, the last vertex, as five words.
  for (u32 i = packetBytes - 20; i < packetBytes; i += 4) {
    std::fprintf(stderr, "%x,", LoadBigEndian<u32>(packet + i));
  }
  std::fputc('\n', stderr);
}

void NoteTextureBind(u32 width, u32 height) {
  static const bool enabled = std::getenv("OXBARROW_TRACE_KELVANE_FONT_FIFO") != nullptr;
  if (enabled && width == kFontWidth && height == kFontHeight) g_kelvaneFontFifoTraceArmed = true;
}

void DumpFontDraw(const u8* packet, u32 packetBytes, u32 vertices) {
  static u32 records = 0;
  const char* prefix = FontDumpPrefix();
  if (prefix == nullptr || records >= 50 || !IsLetter(packetBytes, vertices)) return;
  // With the asynchronous decoder running, draws seen on another thread are left out.
  if (ochre_async_decoder_enabled() && !ochre_on_decoder_thread()) return;
  if (g_kelvaneRawBp.values[0x88] != kFontImage0) return;

  // The low ten bits count 512-byte steps into palette memory and the next two are the format:
  // 0x403 gives offset 1536 and format 1.
  const u32 tlut = g_kelvaneRawBp.values[0x98];
  constexpr u32 kPaletteBytes = 32;
  const u8* palette = g_kelvaneTlutMemory.Span((tlut & 0x3FF) * 512, kPaletteBytes);
  const char paletteFormat = static_cast<char>((tlut >> 10) & 3);
  // The first record replaces the file of an earlier run and later ones append. Each is 80 + 32 +
  // 1 = 113 bytes, so a reader can step through them by size.
  const auto mode = records == 0 ? std::ios::trunc : std::ios::app;
  std::ofstream file(std::string(prefix) + ".draws.bin", std::ios::binary | mode);
  if (!file) throw std::runtime_error("Cannot write private font draw inputs");
  file.write(reinterpret_cast<const char*>(packet + kLetterHeader), kLetterPacket - kLetterHeader);
  file.write(reinterpret_cast<const char*>(palette), kPaletteBytes);
  file.put(paletteFormat).flush();
  if (!file) throw std::runtime_error("Incomplete private font draw inputs");
  ++records;
}

void DumpFontTexture(u32 image0, u32 image3, const u8* palette, u32 paletteFormat, u32 entries) {
  static bool done = false;
  const char* prefix = FontDumpPrefix();
  if (done || prefix == nullptr || (image0 & 0xFFFFF) != kFontSize) return;
  // Set before writing, so a dump that throws is not tried again.
  done = true;
  constexpr u32 kTexelBytes = kFontWidth * kFontHeight / 2;
  // The register holds a physical address in units of 32 bytes: 0x1000 becomes 0x80020000.
  const u32 address = image3 << 5 | 0x80000000;
  WriteFile(std::string(prefix) + ".c4.bin", Memory::GetPointer(address, kTexelBytes), kTexelBytes);
  WriteFile(std::string(prefix) + ".tlut.bin", palette, entries * 2);
  std::fprintf(
      stderr,
      "[gx] [kelvane-font-texture-dump] prefix=%s address=0x%x palette_format=%u entries=%u\n",
      prefix, address, paletteFormat, entries);
}

}  // namespace GxStream
