// Internet addresses of names. Waits for the system's resolver, which may take many seconds: call
// it on a thread that may wait. Any thread.
#pragma once

#include <string>
#include <vector>

#include "platform/socket.h"

namespace platform {

struct NameQuery {
  std::string host;          // empty: this machine
  std::string service;       // a port or its name; may be empty
  bool passive = false;      // for a listener
  bool numericHost = false;  // no name, so nothing is asked of others
  int type = 0;              // of the socket; 0: any
  int protocol = 0;
};

struct NamedAddress {
  int type;
  int protocol;
  InternetAddress address;
};

// IPv4 alone, each address for one type of socket. Empty, with a reason, when there is none.
std::vector<NamedAddress> LookUpName(const NameQuery& query, std::string& reason);

}  // namespace platform
