/*
 * Finds a function's caller in one step, from a copy of its registers and stack. StepOut looks up
 * the record nearest before the instruction in the sorted index, then reads the common record it
 * points back to. RowProgram runs the common steps and then the function's own, which leaves a Row
 * of rules that holds at that instruction. Apply turns the row into the caller's registers, with
 * Formula for rules that need arithmetic. The tables are read in place, but stack values come
 * through StackCopy::Read, which refuses addresses outside the copy. The registers change only
 * when all of this succeeds.
 */
#include "platform/linux/call_frames.h"

#include <algorithm>
#include <cstring>
#include <string_view>

namespace platform {
namespace {

// Reads the tables, which are trusted: they are part of the running program.
struct Reader {
  // Every Take moves it on. It knows no end, so the caller compares it with the end of the record.
  const u8* at;

  // Copied by memcpy since the values in the tables need not be aligned.
  template <typename T>
  T Take() {
    T value;
    std::memcpy(&value, at, sizeof value);
    at += sizeof value;
    return value;
  }
  // Seven bits to a byte, lowest first; a set top bit says that another byte follows. E5 8E 26
  // gives 0x65 + (0x0E << 7) + (0x26 << 14) = 624485.
  u64 TakeUnsigned() {
    u64 value = 0;
    for (u32 shift = 0;; shift += 7) {
      const u8 byte = *at++;
      value |= u64{byte & 0x7Fu} << shift;
      if ((byte & 0x80) == 0) return value;
    }
  }
  s64 TakeSigned() {
    u64 value = 0;
    u32 shift = 0;
    u8 byte;
    do {
      byte = *at++;
      value |= u64{byte & 0x7Fu} << shift;
      shift += 7;
    } while (byte & 0x80);
    // Bit 0x40 of the last byte is the sign, spread over the bits above: the single byte 0x78
    // gives -8. A shift by 64 or more would be undefined, hence the check.
    if ((byte & 0x40) != 0 && shift < 64) value |= ~u64{0} << shift;
    return static_cast<s64>(value);
  }
  // The low half of the encoding says what stands there, the high half relative to what.
  std::optional<u64> TakePointer(u8 encoding) {
    // Kept before anything is read, as a relative value counts from its own first byte.
    const u64 here = reinterpret_cast<u64>(at);
    u64 value;
    switch (encoding & 0x0F) {
      case 0x00:
      case 0x04:
      case 0x0C: value = Take<u64>(); break;
      case 0x01: value = TakeUnsigned(); break;
      case 0x02: value = Take<u16>(); break;
      case 0x03: value = Take<u32>(); break;
      case 0x09: value = static_cast<u64>(TakeSigned()); break;
      case 0x0A: value = static_cast<u64>(s64{Take<s16>()}); break;
      case 0x0B: value = static_cast<u64>(s64{Take<s32>()}); break;
      default: return std::nullopt;
    }
    // Encoding 0x1B is a signed 32-bit number relative to its own place: -0x10 standing at 0x1000
    // gives 0xFF0. Other bases are refused.
    constexpr u8 kRelative = 0x70, kToHere = 0x10;
    if ((encoding & kRelative) == kToHere) return value + here;
    if ((encoding & kRelative) == 0) return value;
    return std::nullopt;
  }
};

// Where the caller's value of a register is.
struct Rule {
  // InStack reads memory at frame plus offset, while Offset is that sum itself. Likewise the
  // formula of InStackAt yields an address to read, and that of ValueOf the value.
  enum Kind : u8 { Same, Unknown, InStack, Offset, InRegister, InStackAt, ValueOf };
  Kind kind = Same;
  s64 offset = 0;               // from the frame; for InRegister the number
  const u8* formula = nullptr;  // for the last two
};

// How to undo one frame at one instruction. The frame is an address, a register plus an offset or
// a formula's result, and the rules, indexed by register number, count from it.
struct Row {
  u64 frameRegister = 0;
  s64 frameOffset = 0;
  const u8* frameFormula = nullptr;  // in place of the two above
  std::array<Rule, 17> rules{};
};

// What the functions of one compiled file share.
struct Common {
  u64 codeStep = 1;
  s64 dataStep = 1;
  u8 pointerEncoding = 0;
  bool hasExtra = false;
  const u8* begin = nullptr;
  const u8* end = nullptr;
};

// Gives up on whatever it doesn't know, since a wrong guess at a field's size would shift all that
// follows.
std::optional<Common> ReadCommon(const u8* record) {
  Reader reader{record};
  const u32 length = reader.Take<u32>();
  if (length == ~0u) return std::nullopt;
  Common common;
  // The length doesn't count its own four bytes.
  common.end = reader.at + length;
  reader.Take<u32>();  // tells it from a function's record
  const u8 version = reader.Take<u8>();
  const std::string_view extras = reinterpret_cast<const char*>(reader.at);
  reader.at += extras.size() + 1;
  common.codeStep = reader.TakeUnsigned();
  common.dataStep = reader.TakeSigned();
  // The number of the return address's register, one byte in version 1. It is only stepped over:
  // Apply takes kInstruction for it.
  if (version == 1) {
    reader.Take<u8>();
  } else {
    reader.TakeUnsigned();
  }
  common.begin = reader.at;
  if (extras.empty()) return common;
  if (extras[0] != 'z') return std::nullopt;
  common.hasExtra = true;
  const u64 size = reader.TakeUnsigned();
  // The size leads straight to the program, however much of the extra data the letters below
  // consume.
  common.begin = reader.at + size;
  // The data stand in the order of the letters, so each case must consume exactly its own or the
  // next letter reads the wrong bytes.
  for (const char extra : extras.substr(1)) {
    switch (extra) {
      case 'R': common.pointerEncoding = reader.Take<u8>(); break;
      case 'L': reader.Take<u8>(); break;
      case 'S': break;  // what a signal interrupted
      case 'P': {
        const u8 encoding = reader.Take<u8>();
        // Only the bytes have to be passed. The mask drops the base, so that a relative base can't
        // make TakePointer refuse.
        if (!reader.TakePointer(encoding & 0x0F)) return std::nullopt;
        break;
      }
      default: return std::nullopt;
    }
  }
  return common;
}

// Runs a table's program up to an instruction: each of its steps changes the row.
class RowProgram {
 public:
  // Holds a reference to the common part, which must outlive the program.
  RowProgram(const Common& common, u64 start, u64 wanted)
      : common_(common), position_(start), wanted_(wanted) {}

  // A step at the wanted position still counts, as its changes hold from there on. With start
  // 0x100 and wanted 0x104, an advance by 4 lets the next steps run; an advance by 5 ends the
  // loop.
  bool Run(const u8* begin, const u8* end) {
    Reader reader{begin};
    while (reader.at < end && position_ <= wanted_) {
      if (!Step(reader)) return false;
    }
    return true;
  }
  // Belongs between the two runs: the steps that restore a register's first rule take it from this
  // copy.
  void EndOfCommonPart() { initial_ = row_; }
  const Row& Result() const { return row_; }

 private:
  void Advance(u64 steps) { position_ += steps * common_.codeStep; }
  // Always true, so that Step can return it directly; a register without a place in the row is no
  // failure.
  bool Set(u64 number, Rule rule) {
    if (number >= row_.rules.size()) return true;  // of vectors: nobody needs them
    row_.rules[number] = rule;
    return true;
  }
  // Keeps a pointer to the formula's size, where Evaluate begins to read. It is worked out only in
  // Apply, once the final row is known.
  bool SetFormula(Reader& reader, Rule::Kind kind) {
    const u64 number = reader.TakeUnsigned();
    const u8* formula = reader.at;
    Skip(reader);
    return Set(number, {kind, 0, formula});
  }
  static void Skip(Reader& reader) {
    const u64 size = reader.TakeUnsigned();
    reader.at += size;
  }
  // With a data step of -8, an operand of 2 means 16 bytes below the frame.
  s64 TakeScaled(Reader& reader) {
    return static_cast<s64>(reader.TakeUnsigned()) * common_.dataStep;
  }
  bool Step(Reader& reader);

  const Common& common_;
  u64 position_;
  const u64 wanted_;
  Row row_, initial_;
  // Room for four nested rows; a fifth makes Step fail.
  std::array<Row, 4> remembered_;
  size_t rememberedCount_ = 0;
};

// The top two bits select three short forms with an operand in the low six; otherwise the whole
// byte is the code. So 0x86 followed by 2, at a data step of -8, says that register 6 was saved at
// frame - 16.
bool RowProgram::Step(Reader& reader) {
  const u8 code = reader.Take<u8>();
  const u8 operand = code & 0x3F;
  switch (code & 0xC0) {
    case 0x40: Advance(operand); return true;
    case 0x80: return Set(operand, {Rule::InStack, TakeScaled(reader)});
    case 0xC0: return operand >= initial_.rules.size() || Set(operand, initial_.rules[operand]);
    default: break;
  }
  switch (code) {
    case 0x00: return true;
    case 0x02: Advance(reader.Take<u8>()); return true;
    case 0x03: Advance(reader.Take<u16>()); return true;
    case 0x04: Advance(reader.Take<u32>()); return true;
    case 0x05: {
      // Read in a statement of its own, because the order in which a call's arguments are
      // evaluated isn't fixed.
      const u64 number = reader.TakeUnsigned();
      return Set(number, {Rule::InStack, TakeScaled(reader)});
    }
    case 0x06: {
      const u64 number = reader.TakeUnsigned();
      // The check comes first, as Set would look at the number only after the array had been read.
      return number >= initial_.rules.size() || Set(number, initial_.rules[number]);
    }
    case 0x07: return Set(reader.TakeUnsigned(), {Rule::Unknown});
    case 0x08: return Set(reader.TakeUnsigned(), {Rule::Same});
    case 0x09: {
      const u64 number = reader.TakeUnsigned();
      return Set(number, {Rule::InRegister, static_cast<s64>(reader.TakeUnsigned())});
    }
    case 0x0A:
      if (rememberedCount_ == remembered_.size()) return false;
      // The whole row is kept, with the frame's rule, so that code after an early return gets back
      // the state from before it.
      remembered_[rememberedCount_++] = row_;
      return true;
    case 0x0B:
      if (rememberedCount_ == 0) return false;
      row_ = remembered_[--rememberedCount_];
      return true;
    case 0x0C:
      // The offset is in plain bytes here; the signed forms 0x12 and 0x13 multiply it by the data
      // step.
      row_.frameRegister = reader.TakeUnsigned();
      row_.frameOffset = static_cast<s64>(reader.TakeUnsigned());
      row_.frameFormula = nullptr;
      return true;
    case 0x0D:
      row_.frameRegister = reader.TakeUnsigned();
      row_.frameFormula = nullptr;
      return true;
    case 0x0E: row_.frameOffset = static_cast<s64>(reader.TakeUnsigned()); return true;
    case 0x0F:
      row_.frameFormula = reader.at;
      Skip(reader);
      return true;
    case 0x10: return SetFormula(reader, Rule::InStackAt);
    case 0x11: {
      const u64 number = reader.TakeUnsigned();
      return Set(number, {Rule::InStack, reader.TakeSigned() * common_.dataStep});
    }
    case 0x12:
      row_.frameRegister = reader.TakeUnsigned();
      row_.frameOffset = reader.TakeSigned() * common_.dataStep;
      row_.frameFormula = nullptr;
      return true;
    case 0x13: row_.frameOffset = reader.TakeSigned() * common_.dataStep; return true;
    case 0x14: {
      const u64 number = reader.TakeUnsigned();
      return Set(number, {Rule::Offset, TakeScaled(reader)});
    }
    case 0x16: return SetFormula(reader, Rule::ValueOf);
    case 0x2E: reader.TakeUnsigned(); return true;  // the size of arguments
    default: return false;
  }
}

// A formula over registers and the stack, for frames that were aligned and for signals.
class Formula {
 public:
  Formula(const FrameRegisters& registers, const StackCopy& stack)
      : registers_(registers), stack_(stack) {}

  // Rules for registers pass the frame as the first value. A formula for the frame itself gets
  // none, being what finds it.
  std::optional<u64> Evaluate(const u8* formula, std::optional<u64> first = std::nullopt) {
    Reader reader{formula};
    const u64 size = reader.TakeUnsigned();
    const u8* end = reader.at + size;
    if (first) Push(*first);
    while (reader.at < end) {
      if (!Step(reader)) return std::nullopt;
    }
    if (count_ == 0) return std::nullopt;
    return Pop();
  }

 private:
  // Unchecked: Step refuses a full stack beforehand, and no step adds more than one value.
  void Push(u64 value) { values_[count_++] = value; }
  u64 Pop() { return values_[--count_]; }
  bool Combine(u8 code) {
    if (count_ < 2) return false;
    // The top of the stack is the right operand: 5 pushed before 3 subtracts to 2.
    const u64 second = Pop(), first = Pop();
    switch (code) {
      case 0x1A: Push(first & second); return true;
      case 0x1C: Push(first - second); return true;
      case 0x21: Push(first | second); return true;
      case 0x22: Push(first + second); return true;
      case 0x24: Push(first << (second & 63)); return true;
      case 0x25: Push(first >> (second & 63)); return true;
      case 0x2A: Push(static_cast<s64>(first) >= static_cast<s64>(second)); return true;
      default: return false;
    }
  }
  bool Step(Reader& reader);

  const FrameRegisters& registers_;
  const StackCopy& stack_;
  std::array<u64, 16> values_{};
  size_t count_ = 0;
};

bool Formula::Step(Reader& reader) {
  if (count_ == values_.size()) return false;
  const u8 code = reader.Take<u8>();
  if (code >= 0x30 && code < 0x50) {
    Push(code - 0x30u);
    return true;
  }
  // Registers 0 to 16 plus a signed offset: 0x77 followed by 8 is the stack pointer plus 8.
  if (code >= 0x70 && code <= 0x80) {
    Push(registers_[code - 0x70u] + static_cast<u64>(reader.TakeSigned()));
    return true;
  }
  switch (code) {
    case 0x06: {
      if (count_ == 0) return false;
      // An address outside the copied stack fails the whole formula.
      const std::optional<u64> value = stack_.Read(Pop());
      if (value) Push(*value);
      return value.has_value();
    }
    case 0x08: Push(reader.Take<u8>()); return true;
    case 0x09: Push(static_cast<u64>(s64{reader.Take<s8>()})); return true;
    case 0x0A: Push(reader.Take<u16>()); return true;
    case 0x23:
      if (count_ == 0) return false;
      Push(Pop() + reader.TakeUnsigned());
      return true;
    default: return Combine(code);
  }
}

// Empty when the value can't be had; Apply decides whether that matters.
std::optional<u64> CallersValue(const Rule& rule, u64 number, u64 frame,
                                const FrameRegisters& registers, const StackCopy& stack) {
  switch (rule.kind) {
    case Rule::Same: return registers[number];
    case Rule::InStack: return stack.Read(frame + static_cast<u64>(rule.offset));
    case Rule::Offset: return frame + static_cast<u64>(rule.offset);
    case Rule::InRegister:
      if (static_cast<u64>(rule.offset) >= registers.values.size()) return std::nullopt;
      return registers[static_cast<u64>(rule.offset)];
    case Rule::InStackAt: {
      const auto at = Formula(registers, stack).Evaluate(rule.formula, frame);
      return at ? stack.Read(*at) : std::nullopt;
    }
    case Rule::ValueOf: return Formula(registers, stack).Evaluate(rule.formula, frame);
    default: return std::nullopt;
  }
}

bool Apply(const Row& row, FrameRegisters& registers, const StackCopy& stack) {
  std::optional<u64> frame;
  if (row.frameFormula) {
    frame = Formula(registers, stack).Evaluate(row.frameFormula);
  } else if (row.frameRegister < registers.values.size()) {
    frame = registers[row.frameRegister] + static_cast<u64>(row.frameOffset);
  }
  constexpr u32 kInstruction = FrameRegisters::kInstruction;
  // A return address that was never given a rule means that there is no caller to find.
  if (!frame || row.rules[kInstruction].kind == Rule::Same) return false;
  FrameRegisters caller = registers;
  // The frame is the caller's stack pointer after the return. Set before the loop, so an explicit
  // rule for that register still wins.
  caller[FrameRegisters::kStackPointer] = *frame;
  for (u32 i = 0; i < row.rules.size(); ++i) {
    if (row.rules[i].kind == Rule::Same) continue;
    // Reads the old registers, not the half-filled copy, so the order of the rules doesn't matter.
    const auto value = CallersValue(row.rules[i], i, *frame, registers, stack);
    if (!value && i == kInstruction) return false;
    // A lost register becomes 0 and the walk goes on; only the instruction is indispensable.
    caller[i] = value.value_or(0);
  }
  registers = caller;
  return true;
}

}  // namespace

std::optional<u64> StackCopy::Read(u64 from) const {
  // Compares by subtraction so that no sum can overflow. Of 64 bytes at 0x1000, 0x1038 leaves
  // exactly 8 and is read; 0x1039 leaves 7 and is not.
  if (from < address || from - address > bytes.size() || bytes.size() - (from - address) < 8) {
    return std::nullopt;
  }
  u64 value;
  std::memcpy(&value, bytes.data() + (from - address), sizeof value);
  return value;
}

// The index is sorted by where functions begin, both numbers relative to itself.
const u8* CallFrameTable::FindFunction(u64 instruction) const {
  struct Entry {
    s32 begin, record;
  };
  Reader reader{index_};
  const u8 version = reader.Take<u8>();
  const u8 tableEncoding = reader.Take<u8>(), countEncoding = reader.Take<u8>();
  const u8 entryEncoding = reader.Take<u8>();
  // Signed 32-bit pairs relative to the index, which is what Entry describes.
  constexpr u8 kSortedPairs = 0x3B;
  if (version != 1 || entryEncoding != kSortedPairs) return nullptr;
  // The pointer itself isn't needed, but must be passed to reach the count.
  if (!reader.TakePointer(tableEncoding)) return nullptr;
  const std::optional<u64> count = reader.TakePointer(countEncoding);
  if (!count || *count == 0) return nullptr;
  const s64 wanted = static_cast<s64>(instruction - reinterpret_cast<u64>(index_));
  const std::span entries(reinterpret_cast<const Entry*>(reader.at), *count);
  // Finds the first function that begins later and takes the one before it. For beginnings 0 and
  // 50, 49 gives the first. It may have ended already, which StepOut checks.
  const auto after = std::ranges::upper_bound(entries, wanted, {}, &Entry::begin);
  return after == entries.begin() ? nullptr : index_ + std::prev(after)->record;
}

bool CallFrameTable::StepOut(FrameRegisters& registers, const StackCopy& stack,
                             bool returned) const {
  if (!index_) return false;
  // A call can be the last instruction of its function, and its return address then lies in the
  // next one. One byte back is inside the call.
  const u64 instruction = registers[FrameRegisters::kInstruction] - (returned ? 1 : 0);
  const u8* record = FindFunction(instruction);
  if (!record) return false;
  Reader reader{record};
  const u32 length = reader.Take<u32>();
  if (length == ~0u) return false;
  const u8* end = reader.at + length;
  const u8* commonFrom = reader.at;
  // The distance back counts from the field that holds it, hence the address kept before reading.
  const std::optional<Common> common = ReadCommon(commonFrom - reader.Take<u32>());
  if (!common) return false;
  const auto begin = reader.TakePointer(common->pointerEncoding);
  // A size has the width of the pointer before it but no base, so only the low half of the
  // encoding applies.
  const auto size = reader.TakePointer(common->pointerEncoding & 0x0F);
  if (!begin || !size || instruction < *begin || instruction - *begin >= *size) return false;
  if (common->hasExtra) {
    const u64 extra = reader.TakeUnsigned();
    reader.at += extra;
  }
  RowProgram program(*common, *begin, instruction);
  if (!program.Run(common->begin, common->end)) return false;
  program.EndOfCommonPart();
  if (!program.Run(reader.at, end)) return false;
  return Apply(program.Result(), registers, stack);
}

}  // namespace platform
