// Replacing a file: all of the new one, or the old one as it was.
#include <gtest/gtest.h>
#include <sys/resource.h>

#include <csignal>
#include <filesystem>

#include "file/kxNewFile.h"
#include "support/scratch_folder.h"

namespace {

namespace fs = std::filesystem;

class NewFile : public testing::Test {
 protected:
  NewFile() { Store(target, "old"); }

  static bool Write(const fs::path& path, const std::string& text) {
    kxNewFile file(path.c_str());
    return file.Write(text.data(), text.size()) && file.Commit();
  }

  const ScratchFolder folder;
  const fs::path target = folder / "part";
};

TEST_F(NewFile, FollowsLinksAndKeepsPermissions) {
  const auto permissions = static_cast<fs::perms>(0640);
  fs::permissions(target, permissions);
  fs::create_symlink("part", folder / "link");
  fs::create_symlink("unborn", folder / "dangling");
  ASSERT_TRUE(Write(folder / "link", "new") && Write(folder / "dangling", "born"));
  EXPECT_EQ(BytesOf(target) + BytesOf(folder / "unborn"), "newborn");
  EXPECT_TRUE(fs::is_symlink(folder / "link"));
  EXPECT_EQ(fs::status(target).permissions(), permissions);
  EXPECT_EQ(folder.Files(), 4);
}

TEST_F(NewFile, LeavesTheOldFileAndNoOtherWhenItFails) {
  EXPECT_TRUE(kxNewFile(target.c_str()).Write("new", 3));  // and is given up

  rlimit limit, full;
  getrlimit(RLIMIT_FSIZE, &limit);
  full = {10, limit.rlim_max};
  const auto handler = std::signal(SIGXFSZ, SIG_IGN);
  setrlimit(RLIMIT_FSIZE, &full);
  const bool isWritten = Write(target, "more_than_there_is_room_for");
  setrlimit(RLIMIT_FSIZE, &limit);
  std::signal(SIGXFSZ, handler);

  EXPECT_FALSE(isWritten);
  EXPECT_FALSE(Write(folder / "nowhere/part", "new") || Write(folder / ".", "new"));
  EXPECT_EQ(BytesOf(target), "old");
  EXPECT_EQ(folder.Files(), 1);
}

TEST_F(NewFile, WritesAPipeInPlace) {
  int ends[2];
  ASSERT_EQ(pipe(ends), 0);
  EXPECT_TRUE(Write("/dev/fd/" + std::to_string(ends[1]), "new"));
  char text[4] = {};
  close(ends[1]);
  EXPECT_EQ(read(ends[0], text, 3), 3);
  EXPECT_STREQ(text, "new");
  close(ends[0]);
}

}  // namespace
