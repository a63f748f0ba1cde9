// Requests to the console's account server, which wants each in one piece.
//
// A game writes them in several. What it writes is held until the request is whole; the bytes
// themselves never change.
#pragma once

#include <span>
#include <string>
#include <string_view>

#include "network/socket_table.h"

namespace NetworkHle {

enum class AccountWrite {
  Unchanged,  // no such request: send the data as it is
  Held,       // kept; the game is told that it was sent
  Replaced,   // send `gathered` instead, which ends with the data
};

// `pending` keeps what has been written of the request until now.
AccountWrite AccumulateNasRequest(std::string& pending, std::span<const u8> data,
                                  std::string& gathered);

// Over a plain connection to port 80, and over a secure one to the server's name.
AccountWrite PreparePlainNasTcpWrite(WiiSocket& socket, std::span<const u8> data,
                                     std::string& gathered);
AccountWrite PrepareNasSslWrite(std::string_view hostName, std::string& pending,
                                std::span<const u8> data, std::string& gathered);

// Services of the mod distribution, which has no certificates for them: they are reached without
// encryption. Never true in another product.
bool IsTinselbackPlaintextSslHost(std::string_view hostName);

inline std::span<const u8> AsBytes(std::string_view text) {
  return {reinterpret_cast<const u8*>(text.data()), text.size()};
}

}  // namespace NetworkHle
