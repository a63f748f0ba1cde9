/*
 * Walks the format once, copies plain characters, and turns each '%' into a Specification whose
 * value the host's snprintf formats. The callbacks must be called in the order of the arguments: a
 * star for the width, a star for the precision, then the value. Length modifiers are translated on
 * the way, because the guest's integers differ in size from the host's.
 */
#include "drifmoor/os/guest_printf.h"

#include <cstdio>
#include <cstdlib>
#include <optional>
#include <string_view>

#include "guest_memory.h"

namespace {

enum class Length { None, Char, Short, Long, LongLong, Size };

struct Specification {
  std::string flags;
  // Absent and zero differ: "%.0f" rounds to whole numbers, while "%f" prints six decimals.
  std::optional<s64> width;
  std::optional<s64> precision;
  Length length = Length::None;
  char conversion = 0;
};

class Reader {
 public:
  Reader(std::string_view text, size_t at) : text_(text), at_(at) {}

  char Peek() const { return at_ < text_.size() ? text_[at_] : '\0'; }
  bool AtEnd() const { return at_ >= text_.size(); }
  size_t Position() const { return at_; }
  // Doesn't check for the end; callers peek or ask AtEnd first.
  char Take() { return text_[at_++]; }
  bool Skip(std::string_view what) {
    if (!text_.substr(at_).starts_with(what)) return false;
    at_ += what.size();
    return true;
  }
  // A run of digits, cut where no width makes sense any more.
  s64 Number() {
    // Capping at 1 << 30 after each digit keeps the next multiplication well within 64 bits.
    // 99999999999 comes out as 1073741824, which Format then refuses. Without digits the result is
    // 0, as "%.f" needs.
    s64 number = 0;
    while (Peek() >= '0' && Peek() <= '9')
      number = std::min<s64>(number * 10 + (Take() - '0'), 1 << 30);
    return number;
  }

 private:
  std::string_view text_;
  size_t at_;
};

Length ReadLength(Reader& reader) {
  constexpr struct {
    std::string_view text;
    Length length;
  } kLengths[] = {{"hh", Length::Char}, {"h", Length::Short}, {"ll", Length::LongLong},
                  {"l", Length::Long},  {"z", Length::Size},  {"t", Length::Size}};
  // The longer text has to come before its own beginning: with "h" first, "%hhd" would leave an
  // 'h' as the conversion.
  for (const auto& [text, length] : kLengths) {
    if (reader.Skip(text)) return length;
  }
  return Length::None;
}

// Everything after the '%'. No conversion: the format ends too early.
Specification ReadSpecification(Reader& reader, const std::function<u32()>& nextU32) {
  Specification read;
  const auto starOrNumber = [&]() -> s64 {
    return reader.Skip("*") ? static_cast<s32>(nextU32()) : reader.Number();
  };
  // A leading 0 is a flag, which is why a width starts with 1 to 9: "%08x" has the flag 0 and the
  // width 8.
  while (!reader.AtEnd() && std::string_view(" #+-0").find(reader.Peek()) != std::string_view::npos)
    read.flags += reader.Take();
  if (reader.Peek() == '*' || (reader.Peek() >= '1' && reader.Peek() <= '9')) {
    read.width = starOrNumber();
    // A star argument of -8 means left-aligned in 8 columns. In 64 bits even the lowest s32 can be
    // negated.
    if (*read.width < 0) {
      read.flags += '-';
      read.width = -*read.width;
    }
  }
  if (reader.Skip(".")) {
    read.precision = starOrNumber();
    // A negative precision counts as none given.
    if (*read.precision < 0) read.precision.reset();
  }
  read.length = ReadLength(reader);
  if (!reader.AtEnd()) read.conversion = reader.Take();
  return read;
}

// Formats one value with the host's printf. `type` is its length and conversion there.
template <typename T>
std::string Format(const Specification& read, std::string_view type, T value) {
  constexpr s64 kMost = 65'536;
  // The caller has already fetched the value, so dropping the text doesn't shift the arguments
  // after it. The limit also bounds the allocation below.
  if (read.width.value_or(0) > kMost || read.precision.value_or(0) > kMost) return "";
  std::string host = "%" + read.flags;
  if (read.width) host += std::to_string(*read.width);
  if (read.precision) host += "." + std::to_string(*read.precision);
  host += type;
  // The first call only measures, the second writes. snprintf needs room for a zero byte, which is
  // taken off again; an error or an empty result gives an empty text.
  const int size = std::snprintf(nullptr, 0, host.c_str(), value);
  if (size <= 0) return "";
  std::string text(static_cast<size_t>(size) + 1, '\0');
  std::snprintf(text.data(), text.size(), host.c_str(), value);
  text.pop_back();
  return text;
}

std::string FormatInteger(const Specification& read, const std::function<u32()>& nextU32,
                          const std::function<u64()>& nextU64) {
  const std::string conversion(1, read.conversion);
  switch (read.length) {
    case Length::LongLong:
      return Format(read, "ll" + conversion, static_cast<unsigned long long>(nextU64()));
    case Length::Short: return Format(read, "h" + conversion, nextU32());
    case Length::Char: return Format(read, "hh" + conversion, nextU32());
    // The modifier is dropped for "%ld" and "%zu", since a host with a 64-bit long would expect a
    // wider argument than the 32 bits passed.
    default: return Format(read, conversion, nextU32());  // the guest's other integers have 32 bits
  }
}

// As wide as a pointer of the machine that the console's texts were first printed on.
std::string FormatPointer(Specification read, u32 address) {
  // Sixteen digits and the zero byte: 0x80001234 becomes 0000000080001234.
  char digits[17];
  std::snprintf(digits, sizeof digits, "%016X", address);
  // As the digits are printed as a string, a precision would cut them off. Width and flags still
  // apply.
  read.precision.reset();
  return Format(read, "s", digits);
}

}  // namespace

std::string RuntimeHle::FormatGuestPrintf(const std::string& format, u64& written,
                                          const std::function<u32()>& nextU32,
                                          const std::function<u64()>& nextU64,
                                          const std::function<f64()>& nextDouble,
                                          const std::function<std::string(u32)>& guestString) {
  std::string output;
  for (size_t at = 0; at < format.size();) {
    if (format[at] != '%') {
      output += format[at++];
      continue;
    }
    Reader reader(format, at + 1);
    const Specification read = ReadSpecification(reader, nextU32);
    // The raw text from the '%' on, for conversions that are copied instead of formatted.
    const std::string source = format.substr(at, reader.Position() - at);
    at = reader.Position();
    switch (read.conversion) {
      // Just a bare "%%" gives a percent sign; "%5%" is copied as it stands.
      case '%': output += source == "%%" ? "%" : source; break;
      case 'd':
      case 'i':
      case 'o':
      case 'u':
      case 'x':
      case 'X': output += FormatInteger(read, nextU32, nextU64); break;
      case 'c': output += Format(read, "c", static_cast<int>(nextU32() & 0xFF)); break;
      case 's': output += Format(read, "s", guestString(nextU32()).c_str()); break;
      case 'p': output += FormatPointer(read, nextU32()); break;
      case 'a':
      case 'A':
      case 'e':
      case 'E':
      case 'f':
      case 'F':
      case 'g':
      case 'G': output += Format(read, std::string(1, read.conversion), nextDouble()); break;
      case 'n':
        // The argument is used up even if it's null. The count is that of the characters put out
        // so far.
        if (const u32 address = nextU32(); address != 0) {
          Memory::Write32(address, static_cast<u32>(output.size()));
        }
        break;
      default: output += source; break;
    }
  }
  written = output.size();
  return output;
}
