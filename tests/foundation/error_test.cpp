/*
 * Tests the error classes: what the factories build and trace, how the classes identify
 * themselves, and what survives being thrown. Building an error writes a line to the trace stream,
 * so most tests hold a Traced object that collects this output until the test ends. Errors are
 * mostly handled through base class references, which shows that their class and place are kept.
 */
#include "foundation/kxError.h"

#include <gtest/gtest.h>

#include <memory>
#include <sstream>
#include <string>

#include "foundation/kxCommon.h"
#include "foundation/kxStr.h"
#include "platform/trace.h"

namespace {

// Collects the trace stream while it lives.
class Traced {
 public:
  // The stream that was active is remembered and put back by the destructor, so nested objects
  // must end in reverse order. text_ is declared first and therefore exists before output is sent
  // to it.
  Traced() : before_(NIMPGXOutput::Redirect(&text_)) {}
  ~Traced() { NIMPGXOutput::Redirect(before_); }
  std::string Text() const { return text_.str(); }

 private:
  std::ostringstream text_;
  std::ostream* before_;
};

}  // namespace

TEST(Error, FactoriesTraceAndRaiseNothing) {
  const Traced trace;
  const NIMOKBInputError input = kxErrInvCurve();
  const NIMOKBInternalError internal = kxErrAssert();
  const NIMOKBResourceError resource = kxErrNoMemory();
  // The trace gives the first two errors a Common in their names, which IsA leaves out.
  EXPECT_EQ(trace.Text(),
            "NIMOKBCommonInputError Message : invalid curve\n"
            "NIMOKBCommonInternalError Message : internal check failed\n"
            "NIMOKBResourceError Message : out of memory\n");
  EXPECT_STREQ(input.GetMsgId(), "NIMOKBErrInvCurve_ERR_0044");
  EXPECT_STREQ(input.GetMsgCatalog(), "NIMOKBErrors");
  EXPECT_STREQ(input.GetNLSMessage().CastToCharPtr(), "invalid curve");
}

TEST(Error, ClassesKnowTheirNames) {
  const Traced trace;
  const NIMOKBInputError input = kxErrInvCurve();
  const NIMOKBResourceError resource = kxErrNoMemory();
  const NIMError& error = input;
  EXPECT_STREQ(error.IsA(), "NIMOKBInputError");
  EXPECT_STREQ(NIMOKBInternalError::ClassName(), "NIMOKBInternalError");
  EXPECT_STREQ(resource.IsA(), "NIMOKBResourceError");
  EXPECT_TRUE(error.IsAKindOf(NIMInputError::ClassName()) && error.IsAKindOf(NIMError::ClassName()));
  EXPECT_FALSE(error.IsAKindOf(NIMOKBInternalError::ClassName()));
  EXPECT_NE(NIMOKBInputError::ClassId(), NIMOKBInternalError::ClassId());
  EXPECT_EQ(NIMOKBInputError::meta_object, error.GetMetaObject());

  // Both variables start with values the call must replace, so a call that wrote nothing would be
  // noticed.
  unsigned length = 7;
  const NIMErrDsc* table = nullptr;
  input.GetErrorTable(&length, &table);
  EXPECT_EQ(length, 0u);
  EXPECT_EQ(table, NIMOKBInputError::errorTable);
}

TEST(Error, RaisedAgainItKeepsItsPlace) {
  const Traced trace;
  try {
    try {
      kxErrInvCurve().Throw("room/file.cpp", 7);
    } catch (NIMError& e) {
      // The handler knows only the base class, yet the outer one catches the derived class: Throw
      // raises the object as what it is, where a plain throw e would cut it down to NIMError. The
      // null file name leaves the recorded place untouched.
      e.Throw(nullptr, 0, nullptr);
    }
  } catch (const NIMOKBInputError& e) {
    EXPECT_STREQ(e.GetMsgId(), "NIMOKBErrInvCurve_ERR_0044");
    EXPECT_STREQ(e.GetSourceFileName(), "room/file.cpp");
    EXPECT_EQ(e.GetSourceLineNumber(), 7);
    // The clone belongs to the caller and keeps both the class and the place.
    const std::unique_ptr<NIMError> copy(e.CloneSelf());
    EXPECT_STREQ(copy->IsA(), "NIMOKBInputError");
    EXPECT_EQ(copy->GetSourceLineNumber(), 7);
  }
}

TEST(Error, AssertionsNameTheirPlaceWithinTheSources) {
  const Traced trace;
  try {
    // These arguments trip an internal check. The reported file name starts at the source folders,
    // so it does not depend on where the tree was built, and the line number is checked only
    // loosely so that edits to kxStr.cpp don't break the test.
    kxStr().Encode(kxTrue, nullptr, 0, kxStrInt, -1, nullptr);
    FAIL();
  } catch (const NIMInternalError& e) {
    EXPECT_STREQ(e.GetSourceFileName(), "foundation/kxStr.cpp");
    EXPECT_GT(e.GetSourceLineNumber(), 1);
  }
}

TEST(Error, ReturnCodesComeFromTheKey) {
  const Traced trace;
  const auto code = [](const NIMError& e) { return NIMError::GetReturn(2, e, nullptr, __FILE__, __LINE__); };
  EXPECT_EQ(code(kxErrNoMemory()), 10000);
  EXPECT_EQ(code(kxErrInvModel()), 10056);
  // An error built from a bare number instead of by a factory gets the code 19999.
  EXPECT_EQ(code(NIMOKBInputError(3u)), 19999);
}

TEST(ErrorDeathTest, TheFatalAssertionStops) {
  // A condition other than 0 lets the call return. With 0 the process ends, so that call runs in a
  // child process whose error output is matched.
  kxCommon::kxNIMAssert("unused", 1);
  EXPECT_DEATH(kxCommon::kxNIMAssert("unused", 0), "AssertionFailed:v foundation/kxCommon.cpp:");
}
