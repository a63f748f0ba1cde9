// Looks for a newer release in the background: once at the start, and when the player asks.
//
// Nobody waits for the network: the result is a record that readers copy, also every frame. Any
// thread.
#pragma once

#include <string>
#include <string_view>

namespace UpdateCheck {

// The program's own version.
inline constexpr std::string_view kVersion = "0.1.2";

enum State { kDisabled, kNotRun, kChecking, kUpToDate, kNewerExists, kFailed };

struct Status {
  State state = kNotRun;
  std::string latestVersion;  // without the tag's "v"; empty until a check succeeds
  std::string releaseUrl;     // the page of that release; empty until a reply came
  std::string detail;         // a sentence for the player
};

// Once per process, when the settings are loaded. Does nothing when the player has switched it off.
void Start();
// Whatever the settings say. Does nothing while a check is under way.
void CheckNow();
Status Get();
// In the player's browser: the latest release, or all of them while none is known.
void OpenDownloadPage();

// The service that publishes the releases.
struct Service {
  std::string projectPage;   // "https://github.com/<owner>/<repository>"; empty: none
  std::string api;           // the host that lists them, with its port when that isn't 443
  std::string certificates;  // file with the trusted issuers; empty: the system's own
};
// In place of the one that the program was built with, before the first check. For tests.
void UseService(Service service);

}  // namespace UpdateCheck
