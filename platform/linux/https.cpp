#include "platform/https.h"

#include <curl/curl.h>
#include <openssl/crypto.h>

#include <memory>
#include <mutex>

namespace platform {
namespace {

constexpr long kLongestSeconds = 60;

struct Body {
  std::string text;
  u64 largest;
  bool IsTooLong() const { return text.size() > largest; }
};

size_t Append(char* bytes, size_t size, size_t count, void* target) {
  auto& body = *static_cast<Body*>(target);
  body.text.append(bytes, size * count);
  return body.IsTooLong() ? 0 : size * count;  // 0 ends the transfer
}

struct HeaderList {
  curl_slist* first = nullptr;
  ~HeaderList() { curl_slist_free_all(first); }
  void Add(const std::string& line) { first = curl_slist_append(first, line.c_str()); }
};

}  // namespace

void PrepareHttps() {
  static std::once_flag s_once;
  std::call_once(s_once, [] {
    // The library would otherwise clear its tables at exit, under a thread that still uses them.
    OPENSSL_init_crypto(OPENSSL_INIT_NO_ATEXIT, nullptr);
    curl_global_init(CURL_GLOBAL_DEFAULT);
  });
}

HttpsReply FetchHttps(const HttpsRequest& request) {
  PrepareHttps();
  const std::unique_ptr<CURL, void (*)(CURL*)> owner(curl_easy_init(), curl_easy_cleanup);
  CURL* const curl = owner.get();
  if (!curl) return {.error = CURLE_FAILED_INIT};

  HeaderList headers;
  for (const std::string& header : request.headers) headers.Add(header);
  Body body{{}, request.largestBody};
  curl_easy_setopt(curl, CURLOPT_URL, request.address.c_str());
  curl_easy_setopt(curl, CURLOPT_USERAGENT, request.userAgent.c_str());
  curl_easy_setopt(curl, CURLOPT_HTTPHEADER, headers.first);
  curl_easy_setopt(curl, CURLOPT_PROTOCOLS_STR, "https");
  curl_easy_setopt(curl, CURLOPT_REDIR_PROTOCOLS_STR, "https");
  curl_easy_setopt(curl, CURLOPT_FOLLOWLOCATION, 1L);
  curl_easy_setopt(curl, CURLOPT_MAXREDIRS, 10L);
  curl_easy_setopt(curl, CURLOPT_NOSIGNAL, 1L);
  curl_easy_setopt(curl, CURLOPT_CONNECTTIMEOUT, long{request.patienceSeconds});
  curl_easy_setopt(curl, CURLOPT_LOW_SPEED_LIMIT, 1L);
  curl_easy_setopt(curl, CURLOPT_LOW_SPEED_TIME, long{request.patienceSeconds});
  curl_easy_setopt(curl, CURLOPT_TIMEOUT, kLongestSeconds);
  curl_easy_setopt(curl, CURLOPT_WRITEFUNCTION, Append);
  curl_easy_setopt(curl, CURLOPT_WRITEDATA, &body);
  if (!request.certificates.empty()) {
    curl_easy_setopt(curl, CURLOPT_CAINFO, request.certificates.c_str());
  }

  const CURLcode result = curl_easy_perform(curl);
  HttpsReply reply;
  if (result != CURLE_OK && !body.IsTooLong()) reply.error = result;
  curl_easy_getinfo(curl, CURLINFO_RESPONSE_CODE, &reply.status);
  reply.body = std::move(body.text);
  return reply;
}

}  // namespace platform
