#include "bridge/vertex_expansion.h"

#include <algorithm>
#include <array>
#include <cstdio>
#include <cstring>

#include "bridge/expansion_workers.h"
#include "bridge/hle_gx_state.h"
#include "diagnostics/trace_budget.h"
#include "guest_memory.h"

namespace KelvaneDlVertices {
namespace {

constexpr u32 kChunk = 256;  // vertices
// With free processors the workers halve the time of a draw of 60,000 vertices; on a busy machine
// waiting for them costs 10 us, and one of 6000 takes half as long again.
constexpr u64 kSharedBytes = 512 << 10;

// Swapped as 32 bits: a 16-bit load into half a register waits for what was there before, which
// made copying three times slower.
template <u32 kIndexBytes>
u32 LoadIndex(const u8* index) {
  if constexpr (kIndexBytes == 1) return *index;
  u16 value;
  std::memcpy(&value, index, sizeof value);
  return __builtin_bswap32(value) >> 16;
}

template <u32 kIndexBytes>
std::pair<u32, u32> IndexRange(const u8* index, u32 vertexBytes, u32 count) {
  u32 lowest = ~0u, highest = 0;
  for (; count != 0; --count, index += vertexBytes) {
    const u32 value = LoadIndex<kIndexBytes>(index);
    lowest = std::min(lowest, value);
    highest = std::max(highest, value);
  }
  return {lowest, highest};
}

// One attribute of a run of vertices: where it lies, and where it goes.
struct Column {
  const u8* source;
  u32 sourceStride;
  u8* target;
  u32 targetStride;
  // The array, from the element with the lowest index on.
  const u8* elements;
  u32 elementStride;
  u32 lowestIndex;
  u32 elementSize;
};

// kSize 0: any size. A size known here turns the copy into one or two moves. The column is a copy,
// so that no store can be suspected of changing it.
template <u32 kIndexBytes, u32 kSize>
void CopyElements(Column column, u32 count) {
  for (; count != 0;
       --count, column.source += column.sourceStride, column.target += column.targetStride) {
    const u8* element = column.source;
    if constexpr (kIndexBytes != 0) {
      const u64 index = LoadIndex<kIndexBytes>(column.source) - column.lowestIndex;
      element = column.elements + index * column.elementStride;
    }
    std::memcpy(column.target, element, kSize != 0 ? kSize : column.elementSize);
  }
}

template <u32 kIndexBytes>
void ExpandMappedAttribute(const Column& column, u32 count) {
  switch (column.elementSize) {
    case 1: return CopyElements<kIndexBytes, 1>(column, count);
    case 2: return CopyElements<kIndexBytes, 2>(column, count);
    case 3: return CopyElements<kIndexBytes, 3>(column, count);
    case 4: return CopyElements<kIndexBytes, 4>(column, count);
    case 6: return CopyElements<kIndexBytes, 6>(column, count);
    case 8: return CopyElements<kIndexBytes, 8>(column, count);
    case 9: return CopyElements<kIndexBytes, 9>(column, count);
    case 12: return CopyElements<kIndexBytes, 12>(column, count);
    case 24: return CopyElements<kIndexBytes, 24>(column, count);
    case 36: return CopyElements<kIndexBytes, 36>(column, count);
    default: return CopyElements<kIndexBytes, 0>(column, count);
  }
}

constexpr std::array kExpand{&ExpandMappedAttribute<0>, &ExpandMappedAttribute<1>,
                             &ExpandMappedAttribute<2>};  // by the bytes of an index

// Each attribute of the whole draw.
std::vector<Column> Columns(const Layout& layout, const u8* vertices,
                            const std::vector<Span>& spans, u8* expanded) {
  std::vector<Column> columns;
  for (size_t i = 0; i < spans.size(); ++i) {
    const Attribute& attribute = layout.attributes[i];
    const Span& span = spans[i];
    columns.push_back({.source = vertices,
                       .sourceStride = layout.bytes,
                       .target = expanded,
                       .targetStride = layout.directBytes,
                       .elements = span.length == 0 ? attribute.whenAbsent
                                                    : Memory::GetPointer(span.address, span.length),
                       .elementStride = span.stride,
                       .lowestIndex = span.lowestIndex,
                       .elementSize = attribute.elementSize});
    vertices += attribute.indexBytes == 0 ? attribute.elementSize : attribute.indexBytes;
    expanded += attribute.elementSize;
  }
  return columns;
}

void TraceShared(u32 count, size_t bytes) {
  static TraceBudget trace(8);
  if (!trace.Take()) return;
  std::fprintf(stderr,
               "[gx] [kelvane-packed-indexed-dl] parallel vertex expansion vertices=%u bytes=%zu "
               "workers=2\n",
               count, bytes);
}

}  // namespace

void ReadSpans(const Layout& layout, const u8* vertices, u32 count, std::vector<Span>& spans) {
  spans.clear();
  for (const Attribute& attribute : layout.attributes) {
    const u8* first = vertices;
    vertices += attribute.indexBytes == 0 ? attribute.elementSize : attribute.indexBytes;
    Span& span = spans.emplace_back();
    const auto [base, stride] = g_hleGxState.arrays[attribute.array];
    if (attribute.indexBytes == 0 || base == 0 || stride == 0) continue;
    const auto [lowest, highest] = attribute.indexBytes == 1
                                       ? IndexRange<1>(first, layout.bytes, count)
                                       : IndexRange<2>(first, layout.bytes, count);
    span = {.address = base + lowest * stride,
            .length = u64{highest - lowest} * stride + attribute.elementSize,
            .stride = stride,
            .lowestIndex = lowest};
  }
}

void ExpandVertices(const Layout& layout, const u8* vertices, u32 count,
                    const std::vector<Span>& spans, std::vector<u8>& expanded) {
  expanded.resize(u64{count} * layout.directBytes);
  const std::vector<Column> columns = Columns(layout, vertices, spans, expanded.data());
  // A chunk at a time, so that its vertices stay in the processor's cache from column to column.
  const auto expandChunk = [&](u32 chunk) {
    const u32 first = chunk * kChunk;
    for (size_t i = 0; i < columns.size(); ++i) {
      Column column = columns[i];
      column.source += u64{first} * column.sourceStride;
      column.target += u64{first} * column.targetStride;
      kExpand[layout.attributes[i].indexBytes](column, std::min(count - first, kChunk));
    }
  };
  const u32 chunks = (count + kChunk - 1) / kChunk;
  if (expanded.size() >= kSharedBytes &&
      MappedExpansionWorkers::Instance().Run(chunks, expandChunk)) {
    TraceShared(count, expanded.size());
    return;
  }
  for (u32 chunk = 0; chunk < chunks; ++chunk) expandChunk(chunk);
}

const std::vector<u8>& ExpandOnce(const Layout& layout, const u8* vertices, u32 count) {
  static auto& spans = *new std::vector<Span>;
  static auto& expanded = *new std::vector<u8>;
  ReadSpans(layout, vertices, count, spans);
  ExpandVertices(layout, vertices, count, spans, expanded);
  return expanded;
}

}  // namespace KelvaneDlVertices
