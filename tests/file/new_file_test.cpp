// Replacing a file: all of the new one, or the old one as it was.
#include <grp.h>
#include <gtest/gtest.h>
#include <linux/posix_acl.h>
#include <linux/posix_acl_xattr.h>
#include <sys/resource.h>
#include <sys/wait.h>
#include <sys/xattr.h>
#include <unistd.h>

#include <chrono>
#include <csignal>
#include <filesystem>
#include <functional>
#include <list>
#include <thread>

#include "file/kxNewFile.h"
#include "support/model_bytes.h"
#include "support/scratch_folder.h"

namespace {

namespace fs = std::filesystem;

// Each test starts from a target that holds "old", saves over it with kxNewFile, mostly through
// the fixture's Write, and then looks at what the folder holds: bytes, permissions or access list,
// and the number of files, which would betray a leftover draft. Questions about other users go
// through As, which asks them in a child process of that identity. Tests that depend on ownership
// or access lists first try to set them and skip where that is refused.
constexpr char ownList[] = "system.posix_acl_access";
constexpr std::uint32_t noID = ACL_UNDEFINED_ID;

// The value is a version word, then the entries as they lie in memory. Linux wants them in the
// order of tags used below, and a mask as soon as a user or group is named. False means that the
// list was refused.
bool GiveList(const fs::path& path, const char* name, const std::vector<posix_acl_xattr_entry>& entries) {
  std::string list = bytes::U4(POSIX_ACL_XATTR_VERSION);
  for (const posix_acl_xattr_entry& entry : entries) list += bytes::Raw(entry);
  return setxattr(path.c_str(), name, list.data(), list.size(), 0) == 0;
}

// What a process of this user and group answers; -1 when there can't be one.
int As(uid_t user, gid_t group, const std::function<int()>& work) {
  const pid_t child = fork();
  // The user changes last, since a process that is no longer the superuser can't change its
  // groups. _exit keeps the child from running the destructors and tests of its parent. 255 stands
  // for a failed change, so work must answer 0 to 254.
  if (child == 0) _exit(setgroups(0, nullptr) == 0 && setgid(group) == 0 && setuid(user) == 0 ? work() : 255);
  int status = 0;
  return waitpid(child, &status, 0) == child && WIFEXITED(status) && WEXITSTATUS(status) != 255
             ? WEXITSTATUS(status)
             : -1;
}

class NewFile : public testing::Test {
 protected:
  NewFile() { Store(target, "old"); }

  // Commit is reached only when Write took all the bytes; otherwise the file goes out of scope
  // uncommitted.
  static bool Write(const fs::path& path, const std::string& text) {
    kxNewFile file(path.c_str());
    return file.Write(text.data(), text.size()) && file.Commit();
  }

  // Declared before target, which is built from it.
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
  // The target, unborn and the two links.
  EXPECT_EQ(folder.Files(), 4);
}

TEST_F(NewFile, KeepsTheAccessListAndInheritsNone) {
  const auto give = [](const fs::path& path, const char* name, std::uint32_t user) {
    // With a list, the group bits of the mode show the mask, here read and write, although the
    // group's own entry is 0. A save that carried over the mode alone would let the group in.
    constexpr std::uint16_t both = ACL_READ | ACL_WRITE;  // the group may neither
    return GiveList(path, name,
                    {{ACL_USER_OBJ, both, noID},
                     {ACL_USER, both, user},
                     {ACL_GROUP_OBJ, 0, noID},
                     {ACL_MASK, both, noID},
                     {ACL_OTHER, 0, noID}});
  };
  const auto listOf = [](const fs::path& path) {
    char list[256];
    // A file without a list gives -1, which becomes an empty string.
    return std::string(list, std::max<ssize_t>(getxattr(path.c_str(), ownList, list, sizeof list), 0));
  };
  const auto listAfterWrite = [&] {
    const fs::perms permissions = fs::status(target).permissions();
    EXPECT_TRUE(Write(target, "new") && fs::status(target).permissions() == permissions);
    return listOf(target);
  };

  // From now on, files created in the folder inherit a list that names user 1234. The target is
  // older and has none, so none may show after the save.
  if (!give(folder / ".", "system.posix_acl_default", 1234)) GTEST_SKIP() << "no access lists here";
  EXPECT_EQ(listAfterWrite(), "");
  ASSERT_TRUE(give(target, ownList, 1235));
  const std::string list = listOf(target);
  EXPECT_EQ(listAfterWrite(), list);
}

// Two people save a file in turn, in a folder that is open to both. Each save gives it another owner and
// another group.
TEST_F(NewFile, TakesNoRightsFromAnybodyAndGivesNone) {
  constexpr uid_t owner = 2001, colleague = 2002, guest = 2003, stranger = 2004;
  constexpr gid_t ownersGroup = 3001, colleaguesGroup = 3002, othersGroup = 3003;
  const std::pair<uid_t, gid_t> people[] = {{owner, ownersGroup},    {stranger, ownersGroup},
                                            {guest, othersGroup},    {guest, colleaguesGroup},
                                            {stranger, othersGroup}, {stranger, colleaguesGroup}};
  const auto rights = [&] {
    std::vector<int> all;
    for (const auto& [user, group] : people)
      all.push_back(As(user, group, [&] {
        int may = 0;
        // One right at a time, as access grants a combination only if all of it is allowed. Read
        // and write make 4 | 2 = 6.
        for (const int right : {R_OK, W_OK, X_OK}) may |= access(target.c_str(), right) == 0 ? right : 0;
        return may;
      }));
    return all;
  };
  const auto save = [&] { return Write(target, "new") ? 0 : 1; };

  fs::permissions(folder / ".", fs::perms::all);
  // With 0606 the owner's group gets nothing and others get 6. Once a save has changed the group,
  // a member of the former one must not pass as one of the others.
  const std::function<bool()> shares[] = {
      [&] { return chmod(target.c_str(), 0606) == 0; },
      [&] { return chmod(target.c_str(), 0642) == 0; },
      [&] {
        // The mask cuts down the named users: guest has 5 & 6 = 4, colleague 7 & 6 = 6. It leaves
        // the owner's 7 alone.
        return GiveList(target, ownList,
                        {{ACL_USER_OBJ, 7, noID},
                         {ACL_USER, 7, colleague},
                         {ACL_USER, 5, guest},
                         {ACL_GROUP_OBJ, 4, noID},
                         {ACL_MASK, 6, noID},
                         {ACL_OTHER, 0, noID}});
      },
      [&] {
        // A member of ownersGroup matches two entries, 2 and 4, and is granted each right when
        // asked singly. One of colleaguesGroup has 1 and doesn't fall back to the 4 of others.
        return GiveList(target, ownList,
                        {{ACL_USER_OBJ, 7, noID},
                         {ACL_USER, 7, colleague},
                         {ACL_GROUP_OBJ, 2, noID},
                         {ACL_GROUP, 4, ownersGroup},
                         {ACL_GROUP, 1, colleaguesGroup},
                         {ACL_MASK, 7, noID},
                         {ACL_OTHER, 4, noID}});
      },
  };
  for (const auto& share : shares) {
    Store(target, "old");
    if (chown(target.c_str(), owner, ownersGroup) != 0 || !share())
      GTEST_SKIP() << "wants the superuser, and access lists";
    const std::vector<int> before = rights();
    for (const auto& [user, group] : {std::pair(colleague, colleaguesGroup), {owner, ownersGroup}}) {
      for (int again = 0; again < 2; ++again) {
        EXPECT_EQ(As(user, group, save), 0);
        EXPECT_EQ(rights(), before) << "case " << &share - shares << ", saved by " << user;
      }
    }
  }
}

// The owner may only read the file; a member of its group may save it.
TEST_F(NewFile, WhoHasSavedMaySaveAgain) {
  constexpr gid_t group = 3001;
  fs::permissions(folder / ".", fs::perms::all);
  if (chown(target.c_str(), 2001, group) != 0) GTEST_SKIP() << "wants the superuser";
  // If 2002 owns the file after the first save, an owner's 4 copied as it was would shut him out
  // of the second.
  ASSERT_EQ(chmod(target.c_str(), 0460), 0);
  for (int again = 0; again < 2; ++again)
    EXPECT_EQ(As(2002, group, [&] { return Write(target, "new") ? 0 : 1; }), 0);
}

// When the volume can store no longer list, the former group can't be named.
TEST_F(NewFile, AFullListLetsNoOtherGroupIn) {
  constexpr std::uint16_t both = ACL_READ | ACL_WRITE;
  constexpr uid_t colleague = 2002, stranger = 1;
  constexpr gid_t othersGroup = 3002;
  fs::permissions(folder / ".", fs::perms::all);
  std::vector<posix_acl_xattr_entry> list = {
      {ACL_USER_OBJ, both, noID}, {ACL_GROUP_OBJ, both, noID}, {ACL_MASK, both, noID}, {ACL_OTHER, 0, noID}};
  // Names one more user until the list is refused; the file keeps the last one that was taken. The
  // colleague comes first, so he is in it and may save.
  for (uid_t user = colleague; GiveList(target, ownList, list); ++user)
    list.insert(list.end() - 3, {ACL_USER, both, user});
  if (list.size() == 4 || chown(target.c_str(), 2001, 3001) != 0)
    GTEST_SKIP() << "wants the superuser, and access lists";
  EXPECT_EQ(As(colleague, othersGroup, [&] { return Write(target, "new") ? 0 : 1; }), 0);
  // The colleague saved as a member of 3002. The stranger shares that group but isn't named, so he
  // must not get what group 3001 had.
  EXPECT_EQ(As(stranger, othersGroup, [&] { return access(target.c_str(), R_OK) == 0 ? 1 : 0; }), 0);
}

TEST_F(NewFile, LeavesTheOldFileAndNoOtherWhenItFails) {
  EXPECT_TRUE(kxNewFile(target.c_str()).Write("new", 3));  // and is given up

  rlimit limit, full;
  getrlimit(RLIMIT_FSIZE, &limit);
  full = {10, limit.rlim_max};
  // The limit leaves room for 10 of the 27 bytes. By default this signal ends the process;
  // ignored, it lets the write fail instead.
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

// Each leaves its draft. In a container, a program has the same process ID at every start.
TEST_F(NewFile, IsWrittenBesideThoseOfManyKilledSaves) {
  std::list<kxNewFile> killed;
  for (int i = 0; i < 100; ++i) killed.emplace_back(target.c_str());
  std::this_thread::sleep_for(std::chrono::seconds(1));  // until it is started again
  EXPECT_TRUE(Write(target, "new"));
}

TEST_F(NewFile, GetsNothingOfWhatIsPrintedToClosedStreams) {
  const auto save = [&] {
    // A file that is opened gets the lowest free descriptor. With 0 to 2 closed, the new file
    // could become one of them and receive the lines printed below.
    for (int stream = 0; stream < 3; ++stream) close(stream);
    kxNewFile file(target.c_str());
    for (int stream = 0; stream < 3; ++stream) dprintf(stream, "a line");
    return file.Write("new", 3) && file.Commit() ? 0 : 1;
  };
  EXPECT_EXIT(_exit(save()), testing::ExitedWithCode(0), "");
  EXPECT_EQ(BytesOf(target), "new");
}

TEST_F(NewFile, WritesAPipeInPlace) {
  int ends[2];
  ASSERT_EQ(pipe(ends), 0);
  EXPECT_TRUE(Write("/dev/fd/" + std::to_string(ends[1]), "new"));
  char text[4] = {};
  // With no write end left open, read answers 0 instead of waiting if nothing has arrived.
  close(ends[1]);
  EXPECT_EQ(read(ends[0], text, 3), 3);
  EXPECT_STREQ(text, "new");
  close(ends[0]);
}

}  // namespace
