/*
 * Covers the log file and the temporary files. A log is opened either by kxLogFile, which puts a
 * number into the name, or by kxLogSetPath; both leave the current path in the global
 * kxLogPathName, which is empty while no log is open. Because that state is global, the fixture
 * closes the log after each test before it removes the test's directory.
 */
#include "foundation/kxLog.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <string>

#include "foundation/kxCommon.h"
#include "foundation/kxError.h"

namespace fs = std::filesystem;

namespace {

// Each test has a directory of its own, with a dot in its name.
class Log : public testing::Test {
 protected:
  Log() {
    // mkdtemp writes the final name over the X characters, so it needs a buffer of its own that it
    // may change.
    std::string name = (fs::temp_directory_path() / "log.1.XXXXXX").string();
    dir = mkdtemp(name.data());
  }
  ~Log() override {
    kxLogSetPath("");
    fs::remove_all(dir);
  }
  std::string Path(const std::string& name) const { return (dir / name).string(); }
  // A file that can't be opened also reads as empty, so an empty result doesn't prove that the
  // file exists.
  std::string Text(const std::string& name) const {
    std::ifstream file(dir / name);
    return {std::istreambuf_iterator<char>(file), {}};
  }

  fs::path dir;
};

}  // namespace

TEST_F(Log, IsNumbered) {
  // A directory occupies the first numbered name, so that case must move on to 2.
  fs::create_directory(dir / "taken-1.log");
  // An extension of 30 characters is kept, one of 31 is dropped whole, leaving just the dot. The
  // third and fifth cases both expect "kernel-1.", so a number can be had again once its log is
  // closed.
  const std::string longest(30, 'x');
  const struct {
    std::string name, log;
  } cases[] = {{"kernel.log", "kernel-1.log"},
               {"taken.log", "taken-2.log"},
               {"kernel", "kernel-1."},
               {"kernel." + longest, "kernel-1." + longest},
               {"kernel.x" + longest, "kernel-1."}};
  for (const auto& c : cases) {
    kxLogFile log;
    ASSERT_TRUE(log.OpenNumbered(Path(c.name).c_str()));
    EXPECT_EQ(kxLogPathName, Path(c.log));
    EXPECT_TRUE(fs::is_regular_file(dir / c.log));
    // An open log has to be closed before another Open, while closing twice does no harm.
    EXPECT_THROW(log.Open(Path("other").c_str()), NIMOKBInternalError);
    log.Close();
    log.Close();
    EXPECT_STREQ(kxLogPathName, "");
  }
  kxLogFile log;
  // Missing directories are not created and overlong names not shortened. Both are reported by the
  // result, without an exception.
  EXPECT_FALSE(log.OpenNumbered(Path("missing/kernel.log").c_str()));
  EXPECT_FALSE(log.OpenNumbered(std::string(5000, 'x').c_str()));
  EXPECT_FALSE(log.OpenNumbered(std::string(1020, 'x').c_str()));
}

TEST_F(Log, IsRedirected) {
  kxLPrintf("%s", "dropped");
  kxLogSetPath(Path("a").c_str());
  kxLPrintf("%d %s\n", 1, "one");
  // The log is still open here, so the text must reach the file with each call.
  EXPECT_EQ(Text("a"), "1 one\n");
  kxLogSetPath(Path("b").c_str());
  kxLPrintf("two");
  EXPECT_EQ(Text("a"), "1 one\n");
  EXPECT_EQ(Text("b"), "two");

  // The argument is the very buffer the function updates, so it must not clear the path before it
  // has used it.
  kxLogSetPath(kxLogPathName);  // its own path: emptied and open again
  EXPECT_EQ(kxLogPathName, Path("b"));
  EXPECT_EQ(Text("b"), "");

  // A path that is too long still closes the old log, and later output is dropped.
  kxLogSetPath(std::string(5000, 'x').c_str());
  EXPECT_STREQ(kxLogPathName, "");
  kxLPrintf("dropped");
  EXPECT_EQ(Text("b"), "");
}

TEST_F(Log, IsNamedByTheEnvironmentAtLoad) {
  const std::string self = fs::read_symlink("/proc/self/exe").string();
  // The variable is read while the program loads, too early for a test to set it, so this
  // executable is started again. Listing the tests makes the child exit without running them, this
  // one included.
  const std::string command =
      "ZUM_KERNEL_LOGFILE='" + Path("kernel.log") + "' '" + self + "' --gtest_list_tests >/dev/null";
  ASSERT_EQ(std::system(command.c_str()), 0);
  EXPECT_TRUE(fs::exists(dir / "kernel-1.log"));
}

TEST(Common, TemporaryFilesAreCreated) {
  char first[1024], second[1024];
  // Only the last part of the prefix is used: "../kern" yields a name that starts with "kern" and
  // does not leave the temporary directory.
  ASSERT_EQ(kxCommon::TmpFile(first, "../kern", 0), first);
  ASSERT_EQ(kxCommon::TmpFile(second, nullptr, sizeof second), second);
  EXPECT_TRUE(fs::is_regular_file(first) && fs::is_regular_file(second));
  EXPECT_EQ(fs::path(first).filename().string().substr(0, 4), "kern");
  // The size includes the terminating null. One byte less returns null, whereas a null buffer or a
  // prefix of 1024 characters raises an error.
  const int exact = static_cast<int>(std::strlen(first)) + 1;
  fs::remove(first);
  fs::remove(second);
  EXPECT_EQ(kxCommon::TmpFile(first, "kern", exact - 1), nullptr);
  ASSERT_EQ(kxCommon::TmpFile(first, "kern", exact), first);
  fs::remove(first);
  setenv("TMPDIR", "", 1);  // names no directory, not the root
  ASSERT_EQ(kxCommon::TmpFile(first, "kern", 0), first);
  unsetenv("TMPDIR");
  EXPECT_NE(fs::path(first).parent_path(), "/");
  fs::remove(first);
  EXPECT_THROW(kxCommon::TmpFile(nullptr, "kern", 0), NIMOKBInternalError);
  EXPECT_THROW(kxCommon::TmpFile(first, std::string(1024, 'x').c_str(), 0), NIMOKBInternalError);
  EXPECT_EQ(kxCommon::PathName(first, second, 0), second);
  EXPECT_THROW(kxCommon::PathName(nullptr, second, 0), NIMOKBInternalError);
}
