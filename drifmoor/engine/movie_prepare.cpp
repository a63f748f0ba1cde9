/*
 * Gets a movie ready by calling the game's own functions in a fixed order, with arguments from r3
 * upwards and the result in r3. If the first step fails, a movie still open is closed and the step
 * tried once more. The manager is marked as prepared only when the last call succeeds, and one
 * already marked is left alone.
 */
#include "drifmoor/engine/movie_prepare.h"

#include <initializer_list>

#include "drifmoor/guest_field.h"
#include "guest_dispatch.h"

namespace {

struct MovieManager {
  u32 address;

  u32 Screen() const { return address + 0x10; }
  Field<u32> File() const { return {address + 0x1C}; }
  Field<u32> Player() const { return {address + 0x20}; }
  Field<u32> Unused() const { return {address + 0x24}; }
  u32 Preparation() const { return address + 0x28; }
  Field<u32> Movie() const { return {address + 0xA8}; }  // its number
  Field<u32> Prepared() const { return {address + 0xAC}; }
};

constexpr Field<u32> kOpenMovie{0x809BECF0}, kMovieMemory{0x809BEBA0};

u32 Call(CpuContext* context, u32 function, std::initializer_list<u32> arguments = {}) {
  u32* argument = &context->gpr[3];
  for (const u32 value : arguments) *argument++ = value;
  InvokeIndirectCpu(function, context);
  return context->gpr[3];
}

bool RunMovieManagerPrepareAsync(MovieManager manager, CpuContext* context) {
  return Call(context, 0x80550CC0, {manager.Preparation(), 0}) != 0;
}

// A movie that was never closed keeps the memory that the next one needs.
bool CloseLastMovie(CpuContext* context) {
  // Both words must be set, or there is nothing to close and no second try.
  if (!Memory::Contains(kOpenMovie.address, 4) || !Memory::Contains(kMovieMemory.address, 4) ||
      kOpenMovie == 0 || kMovieMemory == 0) {
    return false;
  }
  Call(context, 0x80551658);
  Call(context, 0x80550F48);
  // Looked at again, since the two calls before may have cleared it.
  if (Memory::Contains(kMovieMemory.address, 8) && kMovieMemory != 0) {
    kMovieMemory = 0;
    Memory::Write32(kMovieMemory.address + 4, 0);
  }
  return true;
}

}  // namespace

void PrepareMovie(CpuContext* context, u32 address) {
  const MovieManager manager{address};
  if (address == 0 || !Memory::Contains(manager.Prepared().address, 4) || manager.Prepared() != 0) {
    return;
  }
  const bool ready = RunMovieManagerPrepareAsync(manager, context) ||
                     (manager.Prepared() == 0 && CloseLastMovie(context) &&
                      RunMovieManagerPrepareAsync(manager, context));
  if (!ready) {
    context->gpr[3] = 0;
    return;
  }
  Call(context, 0x80551D38, {manager.Screen()});
  manager.Player() = Call(context, 0x80550F9C);
  manager.Unused() = 0;
  Call(context, 0x80551054, {manager.File()});
  constexpr u32 kMovies = 0x8088FDB8;
  // A table of words by movie number: movie 3 is 12 bytes in.
  const u32 movie = Memory::Read32(kMovies + 4 * manager.Movie());
  if (Call(context, 0x80551378, {manager.Unused(), movie, 0}) != 0) manager.Prepared() = 1;
}
