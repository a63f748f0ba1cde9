// The file dialog, with the desktop's dialog program replaced by a script.
#include <gtest/gtest.h>

#include <chrono>
#include <cstdlib>
#include <thread>

#include "platform/dialogs.h"
#include "tests/support/temporary_folder.h"

namespace {

namespace fs = std::filesystem;

TEST(FileDialog, GivesTheAnswerOfTheDesktop) {
  const TemporaryFolder folder;
  const fs::path program = folder / "zenity";
  // The folder comes first, so the script is found before a real zenity.
  const std::string path = folder.Path().string() + ":" + std::getenv("PATH");
  setenv("PATH", path.c_str(), 1);
  setenv("DISPLAY", ":none", 1);
  setenv("SDL_FILE_DIALOG_DRIVER", "zenity", 1);
  unsetenv("SDL_VIDEO_DRIVER");

  const auto install = [&](const std::string& script) {
    // The probe with --version succeeds without running the rest, so a script's answer or failure
    // belongs to the dialog itself.
    WriteFile(program, "#!/bin/sh\n[ \"$1\" = --version ] && exit 0\n" + script + "\n");
    fs::permissions(program, fs::perms::owner_all);
  };
  const auto answer = [&](const std::string& script) {
    install(script);
    return platform::ChooseFile("Disc images", "iso;wbfs");
  };
  EXPECT_EQ(answer("echo '/discs/my game.iso'").path, "/discs/my game.iso");
  // Exit code 1 means the player closed the dialog: no path, but no failure either.
  const platform::FileChoice cancelled = answer("exit 1");
  EXPECT_EQ(cancelled.path, "");
  EXPECT_EQ(cancelled.failure, "");
  // SDL writes *.wbfs or, newer, *.[wW][bB][fF][sS].
  EXPECT_EQ(answer("echo \"$@\" >&2; case \"$*\" in *'*.'*w*b*f*s*) echo /filtered;; esac").path,
            "/filtered");

  install("sleep 0.3; echo /later");
  platform::OpenFileDialog("Disc images", "iso");
  std::optional<platform::FileChoice> later = platform::TakeChosenFile();
  // The script sleeps for 0.3 seconds, so an answer already here would mean that opening had
  // waited for it.
  EXPECT_FALSE(later) << "the program goes on";
  for (int i = 0; i < 500 && !later; ++i) {
    std::this_thread::sleep_for(std::chrono::milliseconds(10));
    later = platform::TakeChosenFile();
  }
  ASSERT_TRUE(later);
  EXPECT_EQ(later->path, "/later");
  // An answer is handed out once; taking it clears it.
  EXPECT_FALSE(platform::TakeChosenFile());

  fs::remove(program);
  // Now the path holds only the emptied folder, so no dialog program can be found, and the message
  // must name the one that is missing.
  setenv("PATH", folder.Path().c_str(), 1);
  EXPECT_NE(platform::ChooseFile("Disc images", "iso").failure.find("zenity"), std::string::npos);

  // The script would answer, but without a display it must not be asked.
  unsetenv("DISPLAY");
  unsetenv("WAYLAND_DISPLAY");
  EXPECT_EQ(answer("echo /never").path, "");
}

}  // namespace
