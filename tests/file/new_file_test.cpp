// Replacing a file: all of the new one, or the old one as it was.
#include <gtest/gtest.h>
#include <linux/posix_acl.h>
#include <linux/posix_acl_xattr.h>
#include <sys/resource.h>
#include <sys/xattr.h>

#include <csignal>
#include <filesystem>

#include "file/kxNewFile.h"
#include "support/model_bytes.h"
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

TEST_F(NewFile, KeepsTheAccessListAndInheritsNone) {
  const auto listFor = [](std::uint32_t user) {  // who may write beside the owner; the group may not
    constexpr std::uint16_t both = ACL_READ | ACL_WRITE;
    constexpr std::uint32_t noID = ACL_UNDEFINED_ID;
    const posix_acl_xattr_entry entries[] = {{ACL_USER_OBJ, both, noID},
                                             {ACL_USER, both, user},
                                             {ACL_GROUP_OBJ, 0, noID},
                                             {ACL_MASK, both, noID},
                                             {ACL_OTHER, 0, noID}};
    std::string list = bytes::U4(POSIX_ACL_XATTR_VERSION);
    for (const posix_acl_xattr_entry& entry : entries) list += bytes::Raw(entry);
    return list;
  };
  const auto give = [](const fs::path& path, const char* name, const std::string& list) {
    return setxattr(path.c_str(), name, list.data(), list.size(), 0) == 0;
  };
  constexpr char own[] = "system.posix_acl_access";
  const auto listAfterWrite = [&] {
    const fs::perms permissions = fs::status(target).permissions();
    EXPECT_TRUE(Write(target, "new") && fs::status(target).permissions() == permissions);
    char list[256];
    return std::string(list, std::max<ssize_t>(getxattr(target.c_str(), own, list, sizeof list), 0));
  };

  if (!give(folder / ".", "system.posix_acl_default", listFor(1234))) GTEST_SKIP() << "no access lists here";
  EXPECT_EQ(listAfterWrite(), "");
  ASSERT_TRUE(give(target, own, listFor(1235)));
  EXPECT_EQ(listAfterWrite(), listFor(1235));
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
