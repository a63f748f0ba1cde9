// Patch files: which choices count, and that no path leaves the root.
#include "disc/patch_set.h"

#include <gtest/gtest.h>

#include "tests/support/temporary_folder.h"

namespace {

namespace fs = std::filesystem;

// Builds small patch documents and reads them with ReadPatchSet, then tries PathInRoot on a real
// folder tree. Xml joins an optional id element and one option with two patches: the file of patch
// one takes its name from the parameter "which", that of patch two is fixed. The first test turns
// the replacements into host paths relative to the root and joins them, so their order counts too.
// The second compares joined paths with the place expected below the root, or with a refusal.
std::string Xml(const std::string& id, const std::string& option) {
  return "<wiidisc version='1' root='/mod'>" + id + "<options><section name='S'>" + option +
         "</section></options><patch id='one'><file disc='/1' external='{$which}1'/></patch>"
         "<patch id='two'><file disc='/2' external='/2'/></patch></wiidisc>";
}

// The default 1 picks First, and the option's own value x gives "mod/x1". Second applies patch two
// before patch one and overrides the value with y, hence "2 mod/y1 ". The external path "/2"
// starts at the root, not in "/mod".
const std::string kOption =
    "<option name='O' default='1'><param name='which' value='x'/>"
    "<choice name='First'><patch id='one'/></choice>"
    "<choice name='Second'><patch id='two'/><patch id='one'><param name='which' "
    "value='y'/></patch></choice></option>";

TEST(PatchSets, TheChoiceCounts) {
  const TemporaryFolder root;
  struct Case {
    std::string id, chosen;
    std::vector<RecompMod::RiivolutionOptionSelection> selections;
    std::string files;
  };
  // The id SO is the section's name S followed by the option's name O.
  const auto kept = [](const std::string& choice) {
    return "<riivolution version='2'><option id='SO' default='" + choice + "'/></riivolution>";
  };
  // A kept choice counts from 1: 0 switches the option off, and 3 is beyond its two choices, so
  // both give no files. Unreadable kept choices fall back to the default. A selection beats the
  // kept choice, but one for another option changes nothing. In an id element each given attribute
  // must fit "QX7N24", and one of several regions is enough.
  const Case cases[] = {
      {"", "", {}, "mod/x1 "},
      {"", kept("2"), {}, "2 mod/y1 "},
      {"", kept("0"), {}, ""},
      {"", kept("3"), {}, ""},
      {"", "<broken", {}, "mod/x1 "},
      {"", kept("0"), {{"O", "Second", 1}}, "2 mod/y1 "},
      {"", "", {{"", "First", 0}}, ""},
      {"", "", {{"Other", "Second", 1}}, "mod/x1 "},
      {"<id game='QX7' developer='24' disc='0' version='0'><region type='E'/><region "
       "type='N'/></id>",
       "",
       {},
       "mod/x1 "},
      {"<id game='QX8'/>", "", {}, ""},
      {"<id game='QX7'><region type='E'/></id>", "", {}, ""},
      {"<id game='QX7' version='1'/>", "", {}, ""},
      {"<id developer='01'/>", "", {}, ""},
  };
  for (const Case& c : cases) {
    const PatchSource source{
        .root = root.Path(), .gameId = "QX7N24", .chosen = c.chosen, .selections = c.selections};
    std::string files;
    for (const FileReplacement& file : ReadPatchSet(Xml(c.id, kOption), source).files) {
      files += fs::relative(file.host, root.Path()).string() + " ";
    }
    EXPECT_EQ(files, c.files) << c.id << c.chosen;
  }
  // Unlike unreadable kept choices, an unreadable document is an error for the caller.
  for (const char* bad : {"", "<wiidisc", "<wiidisc version='2'/>", "<other version='1'/>"}) {
    EXPECT_THROW(ReadPatchSet(bad, {.root = root.Path(), .gameId = "QX7N24"}), std::runtime_error)
        << bad;
  }
}

TEST(PatchSets, PathsStayInTheirRoot) {
  const TemporaryFolder folder;
  const fs::path root = folder / "root";
  WriteFile(root / "mod/Sub/X.txt", "");
  // The name begins like the root's, so comparing paths as plain text would let "/../root2/a"
  // pass.
  fs::create_directories(folder / "root2");
  // The link lies in the root but leads to the folder above it, so the path must be resolved
  // before it is judged.
  fs::create_directory_symlink(folder.Path(), root / "link");
  struct Case {
    const char* base;
    const char* path;
    const char* result;  // null: refused
  };
  // A leading slash or backslash starts at the root and drops the base. ".." may climb to the root
  // but not beyond it. Names are found whatever their case and get the spelling on the disc, while
  // a missing name keeps its own.
  const Case cases[] = {
      {"/mod", "a/b", "mod/a/b"},
      {"/mod", "/a", "a"},
      {"/mod", "\\a\\b", "a/b"},
      {"/mod", "../a", "a"},
      {"/mod", "/new/", "new"},
      {"/mod", "new\\deep\\.\\", "mod/new/deep"},
      {"/mod", "../../a", nullptr},
      {"..", "a", nullptr},
      {"/mod", "//etc/passwd", "etc/passwd"},
      {"/mod", "/../root2/a", nullptr},
      {"/mod", "/link/a", nullptr},
      {"/mod", "..\\..\\a", nullptr},
      {"/MOD", "sub/x.TXT", "mod/Sub/X.txt"},
      {"/mod", "sub/Missing", "mod/Sub/Missing"},
      {"/mod", "/LINK/a", nullptr},
  };
  for (const Case& c : cases) {
    const auto path = PathInRoot(root, c.base, c.path);
    ASSERT_EQ(path.has_value(), c.result != nullptr) << c.base << " " << c.path;
    if (!path) continue;
    // The root is made canonical because the temporary folder may itself be reached through a
    // link.
    EXPECT_EQ(*path, fs::canonical(root) / c.result) << c.path;
  }
}

}  // namespace
