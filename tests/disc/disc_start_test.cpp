// What the player can put into the drive, and what the game then reads.
#include <gtest/gtest.h>
#include <sys/stat.h>

#include <algorithm>

#include "sample/tool/disc_image.h"
#include "tests/support/program_run.h"
#include "tests/support/temporary_folder.h"
#include "tests/vod/disc_images.h"

namespace {

namespace fs = std::filesystem;

std::vector<u8> Bytes(const std::string& text) { return {text.begin(), text.end()}; }
std::string Text(const std::vector<u8>& bytes) { return {bytes.begin(), bytes.end()}; }

// Holds an image with two small files and runs the disc reader on it as a separate program. Each
// test states its own [paths] settings and compares what the program prints. The plain image is
// kept, so that tests can derive sealed or damaged ones from it.
class DiscStart : public testing::Test {
 protected:
  DiscStart() {
    const DiscFile files[] = {{"Hello.txt", Bytes("from the disc")},
                              {"other.bin", Bytes("second")}};
    plain_ = BuildDiscImage(files);
    WriteFile(home_ / "disc.iso", Text(plain_));
  }

  // Writes the settings anew on each call, so nothing that an earlier run saved there carries
  // over. The output is returned, and the exit code is left in exitCode_ until the next call.
  std::string Start(const std::string& paths, std::vector<std::string> files,
                    std::vector<std::string> environment = {}) {
    WriteFile(Config(), "[paths]\n" + paths);
    environment.push_back("XDG_DATA_HOME=" + home_.Path().string());
    const ProgramRun run = RunToEnd({.program = DISC_READER,
                                     .arguments = std::move(files),
                                     .environment = std::move(environment)});
    exitCode_ = run.exitCode;
    return run.output;
  }

  fs::path Config() const { return home_ / "Oxbarrow" / "Config.toml"; }
  // Single quotes make a literal string in TOML, so the path needs no escapes.
  std::string Key(const std::string& name, const std::string& file) const {
    return name + " = '" + (home_ / file).string() + "'\n";
  }

  TemporaryFolder home_;
  disc_images::Bytes plain_;
  // Stays -1 until a program has run, so a check made too early can't pass as success.
  int exitCode_ = -1;
};

// Looks for each text anywhere in the output, so the order doesn't matter. A line feed at the end
// of a text makes sure that the value stops there.
void ExpectSaid(const std::string& output, std::initializer_list<std::string> lines) {
  for (const std::string& line : lines)
    EXPECT_NE(output.find(line), std::string::npos) << line << "\n---\n" << output;
}

TEST_F(DiscStart, TheGameReadsFilesOfAnImage) {
  // Letter case in paths doesn't matter. The seek fails because the reader also asks for an offset
  // of nearly 16 GiB, far behind the end of this image. The two zeros are the results of a direct
  // and a queued read, both refused for their memory address.
  ExpectSaid(Start(Key("iso_path", "disc.iso"), {"/hello.TXT", "/other.bin", "/missing"}),
             {"/hello.TXT=from the disc\n", "/other.bin=second\n", "/missing=none\n",
              "Kelvane ISO partition seek failed\n", "no memory=00\n"});
  EXPECT_EQ(exitCode_, 0);
}

TEST_F(DiscStart, AnExtractedFolderServesInPlaceOfAnImage) {
  WriteFile(home_ / "out/files/Deep/er/a.txt", "in a folder");
  WriteFile(home_ / "out/files/empty", "");
  // A folder without sys/boot.bin is accepted. An empty file is found and reads as nothing, unlike
  // a missing one, which would print none.
  ExpectSaid(Start(Key("dvd_root", "out"), {"/deep/er/A.txt", "/empty"}),
             {"/deep/er/A.txt=in a folder\n", "/empty=\n"});
  EXPECT_EQ(exitCode_, 0);

  // Once the header exists, its id is compared with the expected game. The id is followed by 26
  // zero bytes, and the disc number 0 among them is reported as disc 1.
  WriteFile(home_ / "out/sys/boot.bin", "QX9N24" + std::string(26, '\0'));
  ExpectSaid(Start(Key("dvd_root", "out"), {}),
             {"This is another game or revision (QX9N24, disc 1"});
  EXPECT_NE(exitCode_, 0);
}

// The set was made where letter case doesn't matter.
TEST_F(DiscStart, PatchSetsReplaceFilesAndMoveSaves) {
  // The three letters of the id element are enough to match the longer id of the disc. The
  // option's default of 1 picks its first choice, which turns on patch p.
  WriteFile(home_ / "mods/Riivolution/Set.XML", R"(<wiidisc version="1" root="/set">
      <id game="QX7"/>
      <options><section name="S"><option name="O" default="1"><choice name="On"><patch id="p"/></choice></option></section></options>
      <patch id="p">
        <file disc="/HELLO.txt" external="new.txt"/>
        <file disc="/added/file" external="new.txt" create="true"/>
        <file disc="/not there" external="new.txt"/>
        <file disc="/added/nothing" external="missing" create="true"/>
        <file disc="/other.bin" external="missing"/>
        <savegame external="save/{$__gameid}" clone="false"/>
      </patch></wiidisc>)");
  // Folder and file differ in case from the root and the external name in the set. The text has 37
  // characters against 13 on the disc, so it reads whole only if the table takes over the new
  // size.
  WriteFile(home_ / "mods/Set/New.TXT", "much longer than what lay on the disc");
  const std::string roots = "overlay_roots = ['" + (home_ / "mods").string() + "']\n";
  const std::string replaced = "/hello.txt=much longer than what lay on the disc\n";
  // The placeholder for the game id becomes its first three characters, and the false clone flag
  // prints as 0.
  const std::string save = "save=" + (home_ / "mods/Set/save/QX7").string() + " clone=0\n";
  const std::vector<std::string> files = {"/hello.txt", "/other.bin", "/added/file", "/not there",
                                          "/added/nothing"};
  const std::string output = Start(Key("iso_path", "disc.iso") + roots, files);
  // A replacement that doesn't exist leaves the disc's file as it was, and with create it adds
  // nothing. A path that isn't on the disc is added only with create.
  ExpectSaid(output, {replaced, save, "/other.bin=second\n", "/added/file=much longer",
                      "/not there=none\n", "/added/nothing=none\n"});

  // The player switched it off.
  WriteFile(home_ / "mods/Riivolution/Config/qx7n.xml",
            R"(<riivolution version="2"><option id="SO" default="0"/></riivolution>)");
  // The option is named by its section and its own name, S and O, and the value 0 picks none of
  // the choices. This overrides the default in the set.
  ExpectSaid(Start(Key("iso_path", "disc.iso") + roots, files), {"/hello.txt=from the disc\n"});
}

TEST_F(DiscStart, LinksInAPatchSetLeadNowhereElse) {
  WriteFile(home_ / "mods/riivolution/set.xml", R"(<wiidisc version="1">
      <options><section name="S"><option name="O" default="1"><choice name="On"><patch id="p"/></choice></option></section></options>
      <patch id="p"><folder disc="/" external="set" create="true"/></patch></wiidisc>)");
  const fs::path set = home_ / "mods/set";
  WriteFile(set / "new.txt", "new");
  WriteFile(home_ / "secret/file", "not for the game");
  // Both links lead back to the folder that holds them. Following them would never reach an end,
  // and the number of paths would double at each level.
  fs::create_directory_symlink(set, set / "a");
  fs::create_directory_symlink(set, set / "b");
  fs::create_directory_symlink(home_ / "secret", set / "out");
  // Opening a pipe that nobody writes to would block. It has the name of a set and lies among the
  // sets, so the program must pass it over to finish at all.
  mkfifo((home_ / "mods/riivolution/pipe.xml").c_str(), 0600);
  const std::string roots = "overlay_roots = ['" + (home_ / "mods").string() + "']\n";
  ExpectSaid(Start(Key("iso_path", "disc.iso") + roots, {"/new.txt", "/a/new.txt", "/out/file"}),
             {"/new.txt=new\n", "/a/new.txt=none\n", "/out/file=none\n"});
}

TEST_F(DiscStart, WhatCannotBeReadEndsInAReport) {
  WriteFile(home_ / "sealed.iso", Text(disc_images::Pressed(plain_, true)));
  WriteFile(home_ / "key",
            std::string(disc_images::kCommonKey.begin(), disc_images::kCommonKey.end()));
  WriteFile(home_ / "short key", "abc");
  WriteFile(home_ / "wrong key", std::string(16, 'x'));
  disc_images::Bytes other = plain_;
  // Changes the fourth character of the id, the N in QX7N24, so the report names QX7P24.
  other[disc_images::kData + 3] = 'P';
  WriteFile(home_ / "other.iso", Text(other));
  disc_images::Bytes damaged = plain_;
  // Sets the highest byte of a big-endian count, which makes it more than two thousand million
  // rows, far beyond the table.
  damaged[disc_images::kData + 0x8000 + 8] = 0x7F;  // the number of files
  WriteFile(home_ / "damaged.iso", Text(damaged));

  // The same sealed image opens with the right key, so the failures below come from the missing or
  // wrong key and not from the image.
  ExpectSaid(Start(Key("iso_path", "sealed.iso") + Key("common_key", "key"), {"/hello.txt"}),
             {"/hello.txt=from the disc\n"});
  struct Case {
    std::string paths, said, crashFile;
  };
  // Only the damaged table is found after the disc has been accepted, and so it has a crash file
  // of its own name.
  const Case cases[] = {
      {Key("iso_path", "sealed.iso"), "Set [paths] common_key in /", "dvd_root"},
      {Key("iso_path", "sealed.iso") + Key("common_key", "short key"), "has 3 bytes", "dvd_root"},
      {Key("iso_path", "sealed.iso") + Key("common_key", "wrong key"),
       "The common key does not open", "dvd_root"},
      {Key("iso_path", "other.iso"), "another game or revision (QX7P24, disc 1, revision 0)",
       "dvd_root"},
      {Key("iso_path", "none.iso"), "can't be opened", "dvd_root"},
      {"", "Put the image into the folder /", "dvd_root"},
      {Key("dvd_root", "mods"), "is no extracted disc", "dvd_root"},
      {Key("iso_path", "damaged.iso"), "table of files is damaged", "dvd_fst"},
  };
  for (const Case& c : cases) {
    SCOPED_TRACE(c.paths);
    // Leaves the next run as the only one under Logs, since the check below looks into the first
    // folder it finds. Start creates the settings again.
    fs::remove_all(home_ / "Oxbarrow");
    const std::string output = Start(c.paths, {});
    EXPECT_EQ(exitCode_, 1);
    ExpectSaid(output, {c.said, "[probe-fatal-dialog-suppressed] the disc can't be used"});
    const fs::directory_iterator log(home_ / "Oxbarrow" / "Logs");
    EXPECT_TRUE(fs::exists(log->path() / ("crash_" + c.crashFile + ".txt")));
  }
}

TEST_F(DiscStart, ThePlayersAnswerIsKept) {
  const std::string answer = "DISC_TEST_ANSWER=" + (home_ / "disc.iso").string();
  ExpectSaid(Start(Key("iso_path", "gone.iso"), {}, {answer}),
             {"asked: \"", "gone.iso\" can't be opened"});
  // The program finishes writing its settings before it returns, so the answer can be looked up as
  // soon as the run is over.
  const std::string kept = ReadFile(Config());
  EXPECT_NE(kept.find((home_ / "disc.iso").string()), std::string::npos) << kept;
  // Now it is there: nobody is asked.
  EXPECT_EQ(Start(Key("iso_path", "disc.iso"), {}, {answer}).find("asked"), std::string::npos);
}

}  // namespace
