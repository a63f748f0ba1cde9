/*
 * Puts the game's disc together at start and serves reads from it afterwards. Insert takes the
 * extracted folder if one is set, else an image, checks the game's id where there is one, lays the
 * patch files over the tree and returns the table of files that fits the result. It leaves the
 * view and the places of the intro movies in Drive(), which Read uses without a lock, so Insert
 * must be finished before the first Read. Read in turn updates two atomics, from which the byte
 * count and the intro state are answered.
 */
#include "disc/current_disc.h"

#include <fmt/format.h>

#include <algorithm>
#include <array>
#include <atomic>
#include <cctype>
#include <chrono>
#include <iostream>
#include <optional>

#include "config/config_places.h"
#include "config/disc_places.h"
#include "config/user_config.h"
#include "diagnostics/performance_counters.h"
#include "disc/dvd_services.h"
#include "disc/extracted_folder.h"
#include "disc/file_replacement.h"
#include "disc/loaded_patches.h"
#include "guest_memory.h"
#include "platform/atomic_file.h"
#include "platform/big_endian.h"

namespace fs = std::filesystem;

namespace {

// 2 MiB. The size field of a damaged disc could otherwise demand up to 16 GiB.
constexpr u64 kMaxTableSize = 0x200000;

struct Inserted {
  std::unique_ptr<PartitionView> view;
  std::vector<std::pair<u64, u64>> introMovies;  // from, to
};

Inserted& Drive() {
  static Inserted& drive = *new Inserted;  // the reading thread may outlive main
  return drive;
}

std::atomic<u64> g_bytesRead{0};
std::atomic<s64> g_lastIntroRead{0};  // 0: none yet

// A steady clock, so that setting the system's time can't disturb the age of the last intro read.
s64 NowMillis() {
  const auto now = std::chrono::steady_clock::now().time_since_epoch();
  return std::chrono::duration_cast<std::chrono::milliseconds>(now).count();
}

// A disc image that can't be used, but another one might.
struct ImageRefused {
  std::string why;
};

// Nothing when no path is configured; OpenImage then passes a null key. A file that can't be read
// or hasn't 16 bytes throws DiscStartError, which FindImage doesn't catch, so the player isn't
// asked for another image.
std::optional<std::array<u8, 16>> ReadCommonKey() {
  const fs::path path =
      RuntimeConfigFile::ResolveRelativeToConfig(RuntimeConfigFile::Get().common_key.Value());
  if (path.empty()) return std::nullopt;
  std::string bytes;
  const std::error_code error = platform::ReadWholeFile(path, bytes);
  std::array<u8, 16> key;
  if (error || bytes.size() != key.size()) {
    throw DiscStartError(
        "dvd_root",
        fmt::format("The console's common key can't be used: \"{}\" {}.\n\nSet {} to a file of "
                    "exactly 16 bytes.",
                    RuntimeConfigFile::PathToUtf8(path),
                    error ? error.message() : fmt::format("has {} bytes", bytes.size()),
                    RuntimeConfigFile::Get().common_key.Place()));
  }
  std::ranges::copy(bytes, key.begin());
  return key;
}

// The translated code fits one revision of one game only.
void AcceptOnlyThisGame(const DiscId& id) {
  DiscId expected;
  for (u32 i = 0; i < expected.size(); ++i) expected[i] = Memory::Read8(0x80000000 + i);
  // Of some games we know the letters alone. The rest is what the disc says, also to the game.
  if (expected[4] == 0) std::copy(id.begin() + 4, id.end(), expected.begin() + 4);
  if (id == expected) {
    for (u32 i = 4; i < id.size(); ++i) Memory::Write8(0x80000000 + i, id[i]);
    return;
  }
  const auto name = [](const DiscId& from) {
    std::string letters(from.begin(), from.begin() + 6);
    for (char& c : letters) c = std::isalnum(static_cast<unsigned char>(c)) ? c : '?';
    // The disc's number counts from 0, so a 0 is shown as "disc 1"; the revision is shown as
    // stored.
    return fmt::format("{}, disc {}, revision {}", letters, from[6] + 1, from[7]);
  };
  throw ImageRefused{
      fmt::format("This is another game or revision ({}); needed is {}", name(id), name(expected))};
}

VodHandle OpenImage(const fs::path& path) {
  const auto key = ReadCommonKey();
  VodDisc* disc = nullptr;
  const VodStatus status =
      vod_open(RuntimeConfigFile::PathToUtf8(path).c_str(), key ? key->data() : nullptr, &disc);
  // These also pass through FindImage's loop: choosing another image wouldn't supply the key.
  if (status == VOD_KEY_MISSING || status == VOD_KEY_WRONG) {
    throw DiscStartError(
        "dvd_root",
        fmt::format(
            "{}.\n\nSet {} to a file that holds the 16 bytes of your console's common key, and try "
            "again.",
            vod_last_error(), RuntimeConfigFile::Get().common_key.Place()));
  }
  if (status != VOD_OK) throw ImageRefused{vod_last_error()};
  // The handle takes the disc before AcceptOnlyThisGame, which may throw.
  VodHandle handle(disc);
  DiscId id;
  vod_disc_id(disc, id.data());
  AcceptOnlyThisGame(id);
  return handle;
}

// The configured image, or one that the player chooses now.
VodHandle FindImage(const CurrentDisc::AskForImage& ask) {
  fs::path path = RuntimeConfigFile::ResolvedKelvaneIsoPath();
  // Ends when an image is accepted, the player gives up or a DiscStartError passes through. The
  // first round tries the configured path, which needn't be saved again; later rounds try the
  // player's choice. The reason of a refusal goes into the next question.
  for (bool chosen = false;; chosen = true) {
    std::string why = "The game needs your own copy of its disc.";
    if (!path.empty()) {
      try {
        VodHandle disc = OpenImage(path);
        std::cerr << "[dvd] image=\"" << RuntimeConfigFile::PathToUtf8(path) << "\"" << std::endl;
        if (chosen) RuntimeConfigFile::Get().iso_path.Set(RuntimeConfigFile::PathToUtf8(path));
        return disc;
      } catch (const ImageRefused& refused) {
        why =
            fmt::format("{}.\n\nDisc image: {}", refused.why, RuntimeConfigFile::PathToUtf8(path));
        std::cerr << "[dvd] image refused: " << refused.why << std::endl;
      }
    }
    path = ask(why + "\n\nPlease choose the disc image.");
    if (path.empty()) {
      throw DiscStartError(
          "dvd_root",
          fmt::format("{}\n\nPut the image into the folder {}, or set {}, and start again.", why,
                      RuntimeConfigFile::PathToUtf8(RuntimeConfigFile::KelvaneGameImageDirectory()),
                      RuntimeConfigFile::Get().iso_path.Place()));
    }
  }
}

std::vector<u8> ReadImageTable(VodDisc* disc) {
  const auto read = [disc](u64 offset, std::span<u8> out) {
    if (vod_read(disc, offset, out.data(), out.size()) != VOD_OK) {
      throw DiscStartError(
          "dvd_fst", fmt::format("The disc's table of files can't be read: {}.", vod_last_error()));
    }
  };
  std::array<u8, 8> places;
  read(0x424, places);
  // Both numbers count units of 4 bytes: a stored 0x1000 means 0x4000 bytes. Widened to 64 bits
  // first, or a large product could wrap round and pass the limit below.
  const u64 size = u64{LoadBigEndian<u32>(&places[4])} * 4;
  if (size > kMaxTableSize)
    throw DiscStartError("dvd_fst", "The disc's table of files is too large: it is damaged.");
  std::vector<u8> table(size);
  read(u64{LoadBigEndian<u32>(&places[0])} * 4, table);
  return table;
}

// The intro is the disc's movies that say so in their name.
void CollectIntroMovies(const DiscEntry& folder, std::vector<std::pair<u64, u64>>& movies) {
  for (const DiscEntry& entry : folder.children) {
    std::string name = entry.name;
    std::ranges::transform(name, name.begin(), [](unsigned char c) { return std::tolower(c); });
    if (entry.folder) {
      // Only the file's own name counts, in any case: "Intro_A.THP" is taken, "intro/a.thp" is
      // not.
      CollectIntroMovies(entry, movies);
    } else if (name.ends_with(".thp") && name.find("intro") != std::string::npos) {
      movies.emplace_back(entry.offset, entry.offset + entry.size);
    }
  }
}

}  // namespace

std::vector<u8> CurrentDisc::Insert(const AskForImage& ask) {
  const fs::path folder = RuntimeConfigFile::ResolvedDvdRoot();
  VodHandle image;
  ExtractedDisc disc;
  std::vector<u8> table;
  if (folder.empty()) {
    image = FindImage(ask);
    table = ReadImageTable(image.get());
  }
  try {
    if (image) {
      disc.root = ParseFileTable(table);
    } else {
      disc = ReadExtractedFolder(folder);
      // An extracted folder may come without an id; then there is nothing to compare.
      if (disc.id != DiscId{}) AcceptOnlyThisGame(disc.id);
      std::cerr << "[dvd] folder=\"" << RuntimeConfigFile::PathToUtf8(folder) << "\"" << std::endl;
    }
  } catch (const ImageRefused& refused) {
    throw DiscStartError("dvd_root", fmt::format("{}.\n\nDisc folder: {}\n\nSet {}.", refused.why,
                                                 RuntimeConfigFile::PathToUtf8(folder),
                                                 RuntimeConfigFile::Get().dvd_root.Place()));
  } catch (const std::exception& error) {
    throw DiscStartError(image ? "dvd_fst" : "dvd_root",
                         image ? error.what()
                               : fmt::format("{}.\n\nSet {}.", error.what(),
                                             RuntimeConfigFile::Get().dvd_root.Place()));
  }

  u64 end = image ? vod_size(image.get()) : 0;
  // The end of all that the disc holds so far, handed on as the start for replacement files. Files
  // at 0x100 with 0x50 bytes and at 0x200 with 0x10 bytes give 0x210.
  for (const HostExtent& file : disc.files) end = std::max(end, file.start + file.size);
  HostFilePlaces places(end);
  ReplaceFiles(disc.root, LoadedPatches().files, places);
  std::vector<HostExtent> replaced = places.Take();
  // An untouched image keeps its own table, byte for byte.
  if (!image || !replaced.empty() || !LoadedPatches().files.empty()) {
    try {
      table = WriteFileTable(disc.root);
    } catch (const std::exception& error) {
      throw DiscStartError("dvd_fst", error.what());
    }
  }
  std::ranges::move(replaced, std::back_inserter(disc.files));
  // Collected after ReplaceFiles, so that the ranges come from the tree as the patches left it.
  CollectIntroMovies(disc.root, Drive().introMovies);
  // Takes over the image and the list of files, so both are used up here. Until this is set, Read
  // throws.
  Drive().view = std::make_unique<PartitionView>(std::move(image), std::move(disc.files));
  return table;
}

void CurrentDisc::Read(u64 offset, std::span<u8> out) {
  const KelvanePerformance::Measurement measurement(KelvanePerformance::iso_read);
  Inserted& drive = Drive();
  if (!drive.view) throw std::runtime_error("Kelvane ISO partition seek failed");
  for (const auto& [from, to] : drive.introMovies) {
    // Overlap of two ranges whose ends are exclusive: for a movie from 100 to 200, a read of 50
    // bytes at 180 counts, one at 200 doesn't.
    if (offset < to && offset + out.size() > from) g_lastIntroRead = NowMillis();
  }
  drive.view->Read(offset, out);
  // Not reached when the view throws, so a failed read adds nothing.
  g_bytesRead += out.size();
}

u64 KelvaneDvdBytesReadTotal() { return g_bytesRead; }

// 0: no intro movie was read yet; 1: one was read within the last 750 ms; 2: the last such read is
// older. After a read at 10000, 10750 still gives 1 and 10751 gives 2. A new intro read leads from
// 2 back to 1.
u32 KelvaneIntroVideoState() {
  constexpr s64 kStillStreaming = 750;
  const s64 last = g_lastIntroRead;
  if (last == 0) return 0;
  return NowMillis() - last <= kStillStreaming ? 1 : 2;
}
