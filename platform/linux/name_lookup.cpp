#include "platform/name_lookup.h"

#include <arpa/inet.h>
#include <netdb.h>

namespace platform {

std::vector<NamedAddress> LookUpName(const NameQuery& query, std::string& reason) {
  addrinfo hints{};
  hints.ai_family = AF_INET;
  hints.ai_flags = (query.passive ? AI_PASSIVE : 0) | (query.numericHost ? AI_NUMERICHOST : 0);
  hints.ai_socktype = query.type;
  hints.ai_protocol = query.protocol;
  const auto orNull = [](const std::string& text) { return text.empty() ? nullptr : text.c_str(); };
  addrinfo* found = nullptr;
  if (const int error = getaddrinfo(orNull(query.host), orNull(query.service), &hints, &found)) {
    reason = gai_strerror(error);
    return {};
  }
  std::vector<NamedAddress> addresses;
  for (const addrinfo* entry = found; entry; entry = entry->ai_next) {
    // Without a wanted type, the system lists each address for every type of socket.
    if (entry->ai_socktype != found->ai_socktype) continue;
    const auto& address = *reinterpret_cast<const sockaddr_in*>(entry->ai_addr);
    addresses.push_back({entry->ai_socktype,
                         entry->ai_protocol,
                         {ntohl(address.sin_addr.s_addr), ntohs(address.sin_port)}});
  }
  freeaddrinfo(found);
  return addresses;
}

}  // namespace platform
