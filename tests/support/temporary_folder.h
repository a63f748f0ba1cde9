// A folder of its own for a test, deleted with everything in it.
#pragma once

#include <stdlib.h>

#include <filesystem>
#include <fstream>
#include <iterator>
#include <string>

class TemporaryFolder {
 public:
  explicit TemporaryFolder(
      const std::filesystem::path& parent = std::filesystem::temp_directory_path()) {
    // mkdtemp writes the name it chose over the six X's, so it needs a string of our own that it
    // may change.
    std::string name = (parent / "oxbarrow-test-XXXXXX").string();
    path_ = mkdtemp(name.data());
  }
  ~TemporaryFolder() {
    // With an error code, a failed deletion doesn't throw out of the destructor.
    std::error_code ignored;
    std::filesystem::remove_all(path_, ignored);
  }
  // A copy's destructor would delete the folder while the other object still uses it.
  TemporaryFolder(const TemporaryFolder&) = delete;
  TemporaryFolder& operator=(const TemporaryFolder&) = delete;

  const std::filesystem::path& Path() const { return path_; }
  std::filesystem::path operator/(const std::filesystem::path& name) const { return path_ / name; }

 private:
  std::filesystem::path path_;
};

// A file that can't be opened reads as an empty string.
inline std::string ReadFile(const std::filesystem::path& path) {
  std::ifstream file(path, std::ios::binary);
  return {std::istreambuf_iterator<char>(file), {}};
}

inline void WriteFile(const std::filesystem::path& path, const std::string& text) {
  std::filesystem::create_directories(path.parent_path());
  // The stream is a temporary, so the file is written out and closed when this statement ends.
  std::ofstream(path, std::ios::binary) << text;
}
