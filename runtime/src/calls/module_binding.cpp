/*
 * Decides whether the address just called is the prolog of a given module, and if so builds the
 * table from its runtime addresses to host functions. Bind works out the header's place from the
 * called address, compares the header and section sizes, then checks every relocated field and
 * blanks it in a copy of the sections, so that the digests no longer depend on where the module
 * was loaded. Guest memory is only read. Bind registers nothing: the finished binding belongs to
 * the caller.
 */
#include "calls/module_binding.h"

#include <cryptopp/sha.h>
#include <fmt/format.h>
#include <fmt/ranges.h>

#include <iostream>
#include <stdexcept>

#include "guest_memory.h"

namespace {

using Binding = KelvaneRsoRuntime::Binding;
using Sections = std::vector<std::vector<u8>>;

// Offsets in the header of a loaded module.
constexpr u32 kSectionCount = 0x08;
constexpr u32 kSectionTable = 0x0C;
constexpr u32 kVersion = 0x18;
constexpr u32 kProlog = 0x24;
constexpr u32 kEpilog = 0x28;
constexpr u32 kHeaderSize = 0x58;

constexpr const char* kOutsideSections = "Nominal RSO address is outside verified sections";

// The way that the game's loader bridges a call too far for a branch:
//   stw r12,4(r1); lis r12,high; addi r12,r12,low; mtctr r12; lwz r12,4(r1); bctr
bool IsThunkTo(u32 address, u32 target) {
  constexpr u32 kSize = 24;
  if (!KelvaneRsoRuntime::GuestRam(address) || !Memory::Contains(address, kSize)) return false;
  const auto word = [address](u32 index) { return Memory::Read32(address + index * 4); };
  const u32 high = word(1) << 16;
  // addi extends its operand's sign, so the high half is one more when the low half has its top
  // bit set. For 0x80548000 the halves are 0x8055 and 0x8000: 0x80550000 + 0xFFFF8000 wraps to the
  // target.
  const u32 low = static_cast<u32>(static_cast<s16>(word(2)));
  return word(0) == 0x91810004 && word(1) >> 16 == 0x3D80 && word(2) >> 16 == 0x398C &&
         word(3) == 0x7D8903A6 && word(4) == 0x81810004 && word(5) == 0x4E800420 &&
         high + low == target;
}

bool VerifyThunk(Binding& binding, u32 address, u32 target) {
  if (!IsThunkTo(address, target)) return false;
  // Kept so that a call to the thunk's own address can be followed later. Relocations that share a
  // thunk write the same entry again.
  binding.thunks[address] = target;
  return true;
}

// Sizes and places of the sections as the game has loaded them, with a copy of their bytes. False:
// this is another module.
bool ReadSections(Binding& binding, Sections& copies) {
  const KelvaneRsoModule& module = *binding.module;
  const u32 table = Memory::Read32(binding.base + kSectionTable);
  if (!Memory::Contains(table, module.sectionCount * 8)) return false;
  for (u32 i = 0; i < module.sectionCount; ++i) {
    const u32 address = Memory::Read32(table + i * 8);
    const u32 size = Memory::Read32(table + i * 8 + 4);
    if (size != module.sections[i].size) return false;
    // Both lists grow before the test for an empty section, so that their indexes stay equal to
    // the section numbers that relocations use.
    binding.sectionBases.push_back(address);
    copies.emplace_back();
    if (size == 0) continue;
    if (!Memory::Contains(address, size)) return false;
    const u8* const bytes = Memory::GetPointer(address, size);
    copies.back().assign(bytes, bytes + size);
  }
  return true;
}

void CheckRelocation(Binding& binding, const KelvaneRsoRelocation& relocation, Sections& copies) {
  std::vector<u8>& copy = copies.at(relocation.section);
  const bool isHalf = relocation.type == kRsoAddressLow || relocation.type == kRsoAddressHigh;
  const u32 size = isHalf ? 2 : 4;
  // Added in 64 bits, because an offset such as 0xFFFFFFFE plus 4 would wrap to 2 and pass.
  if (u64{relocation.offset} + size > copy.size()) {
    throw std::out_of_range("RSO relocation lies outside its section");
  }
  u8* const field = copy.data() + relocation.offset;
  const u32 place = binding.sectionBases[relocation.section] + relocation.offset;
  const u32 origin = relocation.absolute ? relocation.absoluteTarget
                                         : binding.sectionBases.at(relocation.targetSection);
  const u32 target = origin + static_cast<u32>(relocation.addend);
  // A target inside the module must be met exactly. Only an absolute one may be reached through a
  // thunk.
  const auto reaches = [&](u32 value) {
    return value == target || (relocation.absolute && VerifyThunk(binding, value, target));
  };

  switch (relocation.type) {
    case kRsoAddress32:
      if (!reaches(LoadBigEndian<u32>(field))) {
        throw std::runtime_error("RSO ADDR32 differs from the verified SDK relocation");
      }
      StoreBigEndian<u32>(field, 0);
      return;
    case kRsoAddressLow:
    case kRsoAddressHigh: {
      // The high half is rounded up to make up for the signed low half. For 0x8069C000 it is
      // 0x806A, and the low half 0xC000 counts as -0x4000.
      const u32 value = relocation.type == kRsoAddressLow ? target : (target + 0x8000) >> 16;
      if (LoadBigEndian<u16>(field) != static_cast<u16>(value)) {
        throw std::runtime_error("RSO LO/HA differs from the verified SDK relocation");
      }
      StoreBigEndian<u16>(field, 0);
      return;
    }
    case kRsoRelativeCall: {
      const u32 branch = LoadBigEndian<u32>(field);
      u32 destination;
      // The distance counts from the branch's place in guest memory, not in the copy. The order
      // matters too: destination has no value unless the decoding succeeds.
      if (!DecodeRelativeBranch(place, branch, destination) || !reaches(destination)) {
        throw std::runtime_error("RSO REL24 differs from the verified SDK relocation");
      }
      // Clears the 24 bits of distance and keeps the opcode and the link bit, which the digest
      // still covers.
      StoreBigEndian<u32>(field, branch & 0xFC000003);
      return;
    }
    default: throw std::runtime_error("Unsupported runtime RSO relocation");
  }
}

void CheckDigests(const KelvaneRsoModule& module, const Sections& copies) {
  for (u32 i = 0; i < module.sectionCount; ++i) {
    if (copies[i].empty()) continue;
    if (KelvaneRsoRuntime::Sha256(copies[i]) != module.sections[i].sha256) {
      throw std::runtime_error("RSO section bytes differ outside the verified relocation fields");
    }
  }
}

void MapFunctions(Binding& binding) {
  const KelvaneRsoModule& module = *binding.module;
  for (u64 i = 0; i < module.functionCount; ++i) {
    const KelvaneRsoFunction& function = module.functions[i];
    const u32 address = binding.RuntimeAddress(function.nominalAddress);
    // If two entries give the same address, the first one stays.
    binding.functions.try_emplace(
        address, KelvaneRsoRuntime::Function{{address, function.hostFunction, 0, 0}});
  }
  // A call to the epilog is what retires a binding, so it has to be among the functions that can
  // be called.
  if (!binding.functions.contains(binding.epilog)) {
    throw std::runtime_error("SDK RSO epilog is outside the verified translated entries");
  }
}

}  // namespace

bool DecodeRelativeBranch(u32 address, u32 instruction, u32& target) {
  // Takes a branch with or without link, but not one with the absolute bit (2) set. The target is
  // left untouched on failure.
  if ((instruction & 0xFC000002) != 0x48000000) return false;
  const s32 distance = static_cast<s32>(instruction << 6) >> 6;  // 26 bits with their sign
  // 0x4BFFFFFD at 0x80001000 gives -3 after the shifts and -4 without the two flag bits, hence
  // 0x80000FFC.
  target = address + static_cast<u32>(distance & ~3);
  return true;
}

u32 KelvaneRsoRuntime::Binding::RuntimeAddress(u32 nominal) const {
  for (u32 i = 0; i < sectionBases.size(); ++i) {
    const KelvaneRsoSection& section = module->sections[i];
    const u32 offset = nominal - section.nominalAddress;
    // One comparison checks both ends: an address below the section wraps to a huge offset. The
    // section's end is already outside, and an empty section matches nothing.
    if (offset < section.size) return sectionBases[i] + offset;
  }
  throw std::runtime_error(kOutsideSections);
}

u32 KelvaneRsoRuntime::Binding::NominalAddress(u32 runtime) const {
  for (u32 i = 0; i < sectionBases.size(); ++i) {
    const u32 offset = runtime - sectionBases[i];
    if (offset < module->sections[i].size) return module->sections[i].nominalAddress + offset;
  }
  return runtime;
}

bool KelvaneRsoRuntime::Binding::IsStillLoaded() const {
  // Compares two header words with those seen at binding. The sections are not hashed again, which
  // keeps this cheap enough for the lookup of a call.
  return Memory::Read32(base + kProlog) == prolog && Memory::Read32(base + kEpilog) == epilog;
}

std::unique_ptr<Binding> KelvaneRsoRuntime::Bind(u32 calledAddress,
                                                 const KelvaneRsoModule& module) {
  // Assumes that the called address is the prolog. With offsets 0x60 and 0x20, a call to
  // 0x90000080 puts the header at 0x90000000. The tests below run from left to right, so the
  // header is read only once its whole range is known to exist.
  const u32 base = calledAddress - (module.prologSectionOffset + module.prologOffset);
  if (!GuestRam(base) || module.imageSize < kHeaderSize ||
      !Memory::Contains(base, module.imageSize) ||
      Memory::Read32(base + kProlog) != calledAddress ||
      Memory::Read32(base + kSectionCount) != module.sectionCount ||
      Memory::Read32(base + kVersion) != 1) {
    return nullptr;
  }
  auto binding = std::make_unique<Binding>();
  binding->module = &module;
  binding->base = base;
  binding->prolog = calledAddress;
  binding->epilog = Memory::Read32(base + kEpilog);
  Sections copies;
  // The loaded section table must also put the prolog at the called address. This is the last
  // point where a mismatch just means another module; from here on it throws.
  if (!ReadSections(*binding, copies) ||
      binding->sectionBases.at(module.prologSection) + module.prologOffset != calledAddress) {
    return nullptr;
  }

  for (u64 i = 0; i < module.relocationCount; ++i) {
    CheckRelocation(*binding, module.relocations[i], copies);
  }
  // Has to follow the loop above, since fields not yet blanked would change the digests.
  CheckDigests(module, copies);
  MapFunctions(*binding);
  std::cerr
      << fmt::format(
             "[runtime] [kelvane-rso-bind] module={} base=0x{:x} prolog=0x{:x} relocations={} "
             "functions={} thunks={} section_hashes_verified=1\n",
             module.name, base, calledAddress, module.relocationCount, module.functionCount,
             binding->thunks.size())
      << std::flush;
  return binding;
}

std::string KelvaneRsoRuntime::Sha256(const std::vector<u8>& bytes) {
  u8 digest[CryptoPP::SHA256::DIGESTSIZE];
  CryptoPP::SHA256().CalculateDigest(digest, bytes.data(), bytes.size());
  // The format applies to each byte, so 0x0A becomes "0a" and the result has 64 lower-case digits.
  return fmt::format("{:02x}", fmt::join(digest, ""));
}
