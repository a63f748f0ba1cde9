/*
 * Looks up a GitHub project's releases on a detached thread and keeps the verdict as a record that
 * other threads copy. CheckNow raises the running flag and starts Worker, which takes a copy of
 * the service, runs Check and publishes what comes back; Check passes through Repository, the
 * HTTPS request and Judge, and leaves early on a failure. One mutex guards both the status and the
 * service, and it is held just long enough to copy or replace them, never during the request.
 */
#include "overlay/update_check.h"

#include <SDL3/SDL_misc.h>
#include <fmt/format.h>

#include <atomic>
#include <iostream>
#include <mutex>
#include <optional>
#include <thread>

#include "config/user_config.h"
#include "overlay/release_list.h"
#include "platform/https.h"
#include "platform/thread.h"

namespace UpdateCheck {
namespace {

constexpr std::string_view kWebHost = "github.com";
constexpr u64 kLargestReply = 1 << 20;

// Never destroyed: a check may outlive main.
struct SharedState {
  std::mutex mutex;
  Status status;                                    // under mutex
  Service service{PROJECT_PAGE, "api.github.com"};  // under mutex
  std::atomic<bool> running{false};
};
SharedState& Shared() {
  static auto& state = *new SharedState;
  return state;
}

// Swaps the whole record under the lock, so a reader can't see a new state next to an old detail.
void Publish(Status status) {
  const std::lock_guard lock(Shared().mutex);
  Shared().status = std::move(status);
}

// Hands out a copy, so the request can use it without holding the lock.
Service CurrentService() {
  const std::lock_guard lock(Shared().mutex);
  return Shared().service;
}

// "<owner>/<repository>"
std::optional<std::string> Repository(std::string_view projectPage) {
  const std::string host = std::string(kWebHost) + "/";
  const size_t at = projectPage.find(host);
  if (at == projectPage.npos) return std::nullopt;
  std::string_view path = projectPage.substr(at + host.size());
  while (path.ends_with('/') || path.ends_with('\n')) path.remove_suffix(1);
  const size_t slash = path.find('/');
  if (slash == path.npos || slash == 0) return std::nullopt;
  return std::string(path);
}

// The tag comes from outside and the address goes to the player's browser.
std::string PercentEncoded(std::string_view text) {
  constexpr std::string_view kPlain =
      "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789-._+";
  std::string encoded;
  for (const char letter : text) {
    if (kPlain.find(letter) != kPlain.npos) {
      encoded += letter;
    } else {
      // Works byte by byte: "a/b" becomes "a%2Fb", and a multi-byte character becomes several
      // escapes. The cast keeps bytes from 0x80 up in the range 128 to 255 where char is signed.
      encoded += fmt::format("%{:02X}", static_cast<u8>(letter));
    }
  }
  return encoded;
}

Status Failure(std::string detail) {
  std::cerr << "[runtime] [update-check] failed: " + detail + "\n" << std::flush;
  return {kFailed, "", "", std::move(detail)};
}

Status Judge(const Service& service, std::string_view reply) {
  const std::string tag = NewestReleaseTag(reply);
  Status status;
  if (tag.empty()) {
    status.state = kFailed;
    status.releaseUrl = service.projectPage + "/releases";
    // Without a tag, a bracket suggests that a list did arrive, with no release to pick from it.
    status.detail =
        reply.find('[') != reply.npos ? "no release published yet" : "unexpected reply from GitHub";
  } else {
    // Strictly greater: a published tag equal to or older than this build counts as up to date.
    const bool newer = ParseReleaseVersion(tag) > ParseReleaseVersion(kVersion);
    status.state = newer ? kNewerExists : kUpToDate;
    status.latestVersion = tag.starts_with('v') ? tag.substr(1) : tag;
    // The address needs the full tag with its "v", unlike latestVersion above.
    status.releaseUrl = service.projectPage + "/releases/tag/" + PercentEncoded(tag);
    status.detail = newer ? "A newer build is available" : "This is the latest build";
  }
  std::cerr << fmt::format("[runtime] [update-check] current={} latest={} state={}\n", kVersion,
                           tag, static_cast<int>(status.state))
            << std::flush;
  return status;
}

Status Check(const Service& service) {
  const auto repository = Repository(service.projectPage);
  if (!repository) return {kFailed, "", "", "repository URL not configured"};
  const platform::HttpsReply reply = platform::FetchHttps({
      .address = fmt::format("https://{}/repos/{}/releases?per_page=30", service.api, *repository),
      .userAgent = fmt::format("Skelmar3PC/{}", kVersion),
      .headers = {"Accept: application/vnd.github+json", "X-GitHub-Api-Version: 2022-11-28"},
      .largestBody = kLargestReply,
      .certificates = service.certificates,
  });
  // The transport error comes first, since a status means something only once a reply came.
  if (reply.error != 0) {
    return Failure(fmt::format("request failed (error {}, offline?)", reply.error));
  }
  if (reply.status != 200) {
    return Failure(fmt::format("HTTP {}{}", reply.status,
                               reply.status == 404 ? " (repository not found)" : ""));
  }
  return Judge(service, reply.body);
}

void Worker() {
  platform::NameCurrentThread("Kelvane release check");
  Publish(Check(CurrentService()));
  // Last on purpose: if the flag fell before Publish, a new check could start and this older
  // result would overwrite its kChecking.
  Shared().running = false;
}

}  // namespace

void Start() {
  // Done even when the automatic check is off, because the player can still ask for one later
  // through CheckNow.
  platform::PrepareHttps();
  if (RuntimeConfigFile::Get().check_updates.Value()) {
    CheckNow();
  } else {
    Publish({kDisabled, "", "", "disabled in Config.toml ([kelvane] check_updates)"});
  }
}

void CheckNow() {
  // exchange sets the flag and returns its old value in one step, so of two callers at the same
  // moment one goes on and the other returns.
  if (Shared().running.exchange(true)) return;
  // Must precede the thread, or a quick result could be overwritten by kChecking.
  Publish({.state = kChecking});
  // Nobody joins it: it ends by itself within a minute, or with the process.
  std::thread(Worker).detach();
}

Status Get() {
  const std::lock_guard lock(Shared().mutex);
  return Shared().status;
}

void OpenDownloadPage() {
  std::string page = Get().releaseUrl;
  if (page.empty()) {
    page = CurrentService().projectPage;
    if (page.empty()) return;
    page += "/releases";
  }
  SDL_OpenURL(page.c_str());
}

// A check under way keeps the copy it took; the new service counts from the next one.
void UseService(Service service) {
  const std::lock_guard lock(Shared().mutex);
  Shared().service = std::move(service);
}

}  // namespace UpdateCheck
