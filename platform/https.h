// Fetches a small document over HTTPS.
#pragma once

#include <string>
#include <vector>

#include "platform/types.h"

namespace platform {

struct HttpsRequest {
  std::string address;
  std::string userAgent;
  std::vector<std::string> headers;  // "Name: value"
  u64 largestBody = 0;               // reading ends with the piece that goes beyond
  u32 patienceSeconds = 8;           // to connect, and for each pause of the server after that
  std::string certificates;          // file with the trusted issuers; empty: the system's own
};

struct HttpsReply {
  int error = 0;  // 0, or the HTTP library's number for why there is no reply
  long status = 0;
  std::string body;
};

// Waits for the reply, at most a minute. Follows redirections, never to an unprotected address.
// Any thread.
HttpsReply FetchHttps(const HttpsRequest& request);

// A process may end while a request is under way. For that, call this before anything else in the
// process uses cryptography.
void PrepareHttps();

}  // namespace platform
