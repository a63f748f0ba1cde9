// Little-endian fields of the small files that this room keeps.
#pragma once

#include <cstring>
#include <string>
#include <string_view>

#include "platform/types.h"

namespace ochre::input {

static_assert(__BYTE_ORDER__ == __ORDER_LITTLE_ENDIAN__);

// A field that lies beyond the end keeps its value, and Complete() is false from then on.
class FieldReader {
 public:
  explicit FieldReader(std::string_view bytes, size_t position = 0)
      : bytes_(bytes), position_(position) {}

  template <class T>
  FieldReader& Read(T& field) {
    static_assert(std::is_integral_v<T>);
    if (const std::string_view field_bytes = Take(sizeof(T)); !field_bytes.empty()) {
      std::memcpy(&field, field_bytes.data(), sizeof(T));
    }
    return *this;
  }
  std::string_view Take(size_t count) {
    if (position_ > bytes_.size() || count > bytes_.size() - position_) {
      complete_ = false;
      position_ = bytes_.size();
      return {};
    }
    position_ += count;
    return bytes_.substr(position_ - count, count);
  }
  void Skip(size_t count) { Take(count); }
  bool Complete() const { return complete_; }

 private:
  std::string_view bytes_;
  size_t position_;
  bool complete_ = true;
};

template <class T>
void AppendField(std::string& bytes, T field) {
  static_assert(std::is_integral_v<T>);
  bytes.append(reinterpret_cast<const char*>(&field), sizeof(T));
}

}  // namespace ochre::input
