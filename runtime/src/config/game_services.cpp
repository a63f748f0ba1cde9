#include "config/game_services.h"

#include "platform/types.h"

namespace {

constinit u32 g_used = 0;  // a bit for each; written before main

u32 BitOf(GameService service) { return 1u << static_cast<u32>(service); }

}  // namespace

bool GameServices::Use(GameService service) {
  g_used |= BitOf(service);
  return true;
}

bool GameServices::IsUsed(GameService service) { return (g_used & BitOf(service)) != 0; }
