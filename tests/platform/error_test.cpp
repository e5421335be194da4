/*
 * Checks the message catalogue, the redirected trace output and a list of pointers that counts
 * positions from one. The catalogue test expands the error list into two sets, so a repeated key
 * or text shows as a smaller size.
 */
#include "platform/error.h"

#include <gtest/gtest.h>

#include <set>
#include <sstream>

#include "platform/catalogue.h"
#include "platform/trace.h"

TEST(Catalogue, EveryKeyHasItsOwnText) {
  std::set<std::string> keys, texts;
#define X(kind, name, number, text)       \
  keys.insert(NIM_OKB_KEY(name, number)), \
      texts.insert(platform::MessageText("NIMOKBErrors", NIM_OKB_KEY(name, number)));
  NIM_OKB_ERRORS(X)
#undef X
  EXPECT_EQ(keys.size(), 80u);
  EXPECT_EQ(texts.size(), 80u);
  EXPECT_STREQ(platform::MessageText("NIMOKBErrors", "NIMOKBErrInvCurve_ERR_0044"), "invalid curve");
  EXPECT_STREQ(platform::MessageText("NIMOKBErrors", "unknown"), "unknown");
  // A text is found only under its own catalogue; otherwise the key comes back.
  EXPECT_STREQ(platform::MessageText("other", "NIMOKBErrInvCurve_ERR_0044"), "NIMOKBErrInvCurve_ERR_0044");
}

TEST(Trace, GoesWhereItIsSent) {
  std::ostringstream text;
  std::ostream* before = NIMPGXOutput::Redirect(&text);
  NIMPGXOutput::GetOut() << "a " << -1234567L << "\n";
  EXPECT_EQ(NIMPGXOutput::Redirect(nullptr), &text);
  NIMPGXOutput::GetOut() << "lost";
  // Output is global, so the earlier stream has to return before text goes out of scope.
  NIMPGXOutput::Redirect(before);
  EXPECT_EQ(text.str(), "a -1234567\n");
}

TEST(PointerList, CountsFromOne) {
  const int a = 1, b = 2;
  NIMRawCollPV list;
  for (const int* p : {&a, &b, &a}) list.Append(p);
  EXPECT_EQ(list.Locate(&a, 1), 1);
  EXPECT_EQ(list.Locate(&a, 2), 3);
  // Only the first &a goes, so &b moves from position 2 to 1.
  list.RemoveValue(&a);
  EXPECT_EQ(list.Size(), 2);
  EXPECT_EQ(list.Locate(&b, 0), 1);
  // Zero means that there is no such occurrence.
  EXPECT_EQ(list.Locate(&b, 2), 0);
}
