// Memory at addresses of our choice: a reserved range, shared stores that can be mapped into it
// at several places, and page protection. Failures throw std::system_error with the system's
// error code. Any thread.
#pragma once

#include "platform/types.h"

namespace platform {

enum class PageAccess { None, Read, ReadWrite };

// Memory that can be seen at several addresses at once. Starts as zeros.
class SharedStore {
 public:
  explicit SharedStore(u64 size);
  ~SharedStore();
  SharedStore(const SharedStore&) = delete;
  SharedStore& operator=(const SharedStore&) = delete;

  u8* Data() const { return data_; }  // a view of the whole store, always writable
  u64 Size() const { return size_; }
  void Clear();  // zeros again, in every view; gives the memory back to the system

 private:
  friend class AddressReservation;
  u64 size_;
  int file_;
  u8* data_;
};

// Exactly this range of addresses, without access, until stores are mapped into it. Never lands
// elsewhere. Released with everything in it on destruction.
class AddressReservation {
 public:
  AddressReservation(u64 base, u64 size);
  ~AddressReservation();
  AddressReservation(const AddressReservation&) = delete;
  AddressReservation& operator=(const AddressReservation&) = delete;

  // Shows `size` bytes of the store, from `storeOffset` on, at base + offset.
  void Map(u64 offset, const SharedStore& store, u64 storeOffset, u64 size);
  // Whole 4 KiB pages at base + offset. False when the system refuses.
  [[nodiscard]] bool Protect(u64 offset, u64 size, PageAccess access);

 private:
  u64 base_;
  u64 size_;
};

}  // namespace platform
