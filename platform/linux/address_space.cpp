/*
 * Provides shared memory and fixed address ranges through Linux's mmap. A store's bytes live in a
 * memfd, so every shared mapping of it shows the same bytes. AddressReservation claims its range
 * without access, and Map then lays views of a store over parts of it. Failures throw, except in
 * Protect, which returns false.
 */
#include "platform/address_space.h"

#include <fcntl.h>
#include <sys/mman.h>
#include <unistd.h>

#include <cerrno>
#include <system_error>

namespace platform {
namespace {

// An inaccessible end keeps the views of two stores from touching: a pointer that runs over the
// end of one faults, and no range ever spans both by chance.
constexpr u64 kGap = 0x10000;

[[noreturn]] void ThrowLastError(const char* what) {
  throw std::system_error(errno, std::system_category(), what);
}

int ProtectionBits(PageAccess access) {
  switch (access) {
    case PageAccess::None: return PROT_NONE;
    case PageAccess::Read: return PROT_READ;
    case PageAccess::ReadWrite: return PROT_READ | PROT_WRITE;
  }
  return PROT_NONE;
}

}  // namespace

SharedStore::SharedStore(u64 size) : size_(size), file_(memfd_create("guest-memory", MFD_CLOEXEC)) {
  if (file_ < 0) ThrowLastError("memfd_create");
  void* view = MAP_FAILED;
  // Claims the store and its gap in one piece; the view then covers all but the last 64 KiB, which
  // stay inaccessible.
  void* const place =
      mmap(nullptr, size + kGap, PROT_NONE, MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE, -1, 0);
  if (place != MAP_FAILED && ftruncate(file_, static_cast<off_t>(size)) == 0) {
    view = mmap(place, size, PROT_READ | PROT_WRITE, MAP_SHARED | MAP_FIXED, file_, 0);
  }
  if (view == MAP_FAILED) {
    // The cleanup calls may overwrite errno. They are needed here because no destructor runs when
    // a constructor throws.
    const int error = errno;
    if (place != MAP_FAILED) munmap(place, size + kGap);
    close(file_);
    errno = error;
    ThrowLastError("mmap of a shared store");
  }
  data_ = static_cast<u8*>(view);
}

SharedStore::~SharedStore() {
  munmap(data_, size_ + kGap);
  close(file_);
}

void SharedStore::Clear() {
  // The hole is made in the file itself, so all views read zeros without being mapped again.
  constexpr int kMakeHole = FALLOC_FL_PUNCH_HOLE | FALLOC_FL_KEEP_SIZE;
  if (fallocate(file_, kMakeHole, 0, static_cast<off_t>(size_)) != 0) {
    ThrowLastError("fallocate");
  }
}

AddressReservation::AddressReservation(u64 base, u64 size) : base_(base), size_(size) {
  void* const wanted = reinterpret_cast<void*>(base);
  void* const got = mmap(wanted, size, PROT_NONE,
                         MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE | MAP_FIXED_NOREPLACE, -1, 0);
  if (got == MAP_FAILED) ThrowLastError("mmap of a fixed range");
  // Kernels older than the flag take the address as a mere hint.
  if (got != wanted) {
    munmap(got, size);
    errno = EEXIST;
    ThrowLastError("mmap of a fixed range");
  }
}

AddressReservation::~AddressReservation() { munmap(reinterpret_cast<void*>(base_), size_); }

// Replaces whatever is mapped there, so the range must lie within the reservation. A new view is
// writable, whatever Protect had set before.
void AddressReservation::Map(u64 offset, const SharedStore& store, u64 storeOffset, u64 size) {
  if (mmap(reinterpret_cast<void*>(base_ + offset), size, PROT_READ | PROT_WRITE,
           MAP_SHARED | MAP_FIXED, store.file_, static_cast<off_t>(storeOffset)) == MAP_FAILED) {
    ThrowLastError("mmap of a view");
  }
}

// Changes only these addresses; other views of the same bytes keep their access.
bool AddressReservation::Protect(u64 offset, u64 size, PageAccess access) {
  return mprotect(reinterpret_cast<void*>(base_ + offset), size, ProtectionBits(access)) == 0;
}

}  // namespace platform
