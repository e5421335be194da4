// The records of the free-form curves, and the libraries that read them.
#include <functional>

#include "curve/kxCvLib.h"
#include "foundation/kxBox.h"
#include "foundation/kxStr.h"
#include "shapes.h"
#include "support/records.h"

using namespace test;

namespace {

using CurveRecord = WorldTest;

// From a buffer of the record's own size, so that reading on is found.
kxCurve Read(const std::string& record, kxBool asText, int* used) {
  // A std::string has a null after its last character, and reading one byte too far would go
  // unnoticed there; the vector ends where the record ends.
  std::vector<char> bytes(record.begin(), record.end());
  return kxCurve().Decode(asText, bytes.data(), bytes.size(), used);
}

// With round numbers, and blanks for tabs.
std::string PlainText(const kxCurve& curve) {
  std::string text = RecordOf(*curve.CvData(), kxTrue);
  // The 20 characters are the point, 15 zeros and the exponent, so 3.000000000000000e+00 becomes
  // 3. Numbers with other digits or exponents keep their full form.
  for (std::size_t at; (at = text.find(".000000000000000e+00")) != std::string::npos;) text.erase(at, 20);
  std::ranges::replace(text, '\t', ' ');
  return text;
}

TEST_F(CurveRecord, HasItsLayout) {
  // In the composite's record, the 0 after the first line counts the inner knots, then come two
  // points and two derivatives. No derivatives were given; a straight run of 3 over 0 to 1 makes
  // both 3 0 0. The spline has its number of inner knots and its degree on one line, and blank
  // lines for its missing knots and multiplicities.
  const kxVector points[] = {origin, xAxis, 2 * xAxis, 3 * xAxis};
  EXPECT_EQ(PlainText(kxCurve().Bez3(points, 0)), " bez3    0\n 0 0 0\n 1 0 0\n 2 0 0\n 3 0 0");
  EXPECT_EQ(PlainText(kxCurve().Compo(Numbers({0, 1}), Vectors({origin, 3 * xAxis}), {}, 0, 0)),
            " cvcompo 0\n 0\n 2\n 0 0 0\n 3 0 0\n 2\n 3 0 0\n 3 0 0");
  EXPECT_EQ(PlainText(Handle(Spline(1, {}, {origin, yAxis}))), " cvnurbs 0\n 0 1\n\n\n 0 0 0 0 1 0\n");

  // Eight bytes of tag with its null, a four-byte 0, then 1 inner knot and degree 1 in two bytes
  // each. The length has to be given, as the string would otherwise end at its first null.
  std::string bytes("cvnurbs\0\0\0\0\0\1\0\1\0", 16);
  const auto add = [&](auto value) { bytes.append(reinterpret_cast<const char*>(&value), sizeof value); };
  // Appended value by value, without the padding a struct would have between the two-byte
  // multiplicity and the points.
  add(0.25), add(short{1}), add(origin), add(xAxis), add(yAxis);
  EXPECT_EQ(RecordOf(Spline(1, {0.25}, {origin, xAxis, yAxis}), kxFalse), bytes);
}

TEST_F(CurveRecord, ReadsBackOrIsCutOff) {
  const auto check = [](const kxCurve& curve) {
    for (const kxBool asText : {kxFalse, kxTrue}) {
      const std::string record = RecordOf(curve, asText);
      const int len = record.size() - (asText && record.back() == '\n');  // white space isn't used
      int used = 0;
      // A number that touches the end of the text may have lost digits and counts as cut off, so
      // one more line break follows the record.
      const kxCurve read = Read(asText ? record + "\n" : record, asText, &used);
      EXPECT_EQ(used, len);
      EXPECT_LE(static_cast<int>(record.size()), curve.MaxLen(asText));
      EXPECT_TRUE(Follows(read, curve, 0, 1, 1e-13));
      EXPECT_TRUE(read.CvData()->TstCrc() == curve.CvData()->TstCrc() && read.SpType() == curve.SpType());
      // Text has 16 digits, too few to return each double exactly. A composite is written as
      // points and derivatives, not as its control points, and may come back with other last bits.
      if (!asText && curve.CvType() != kxCvIsComposite) {
        EXPECT_EQ(RecordOf(read, asText), record);
      }
      // Before the first cut, used still holds the full length, so the zero has to be written by
      // the failed read.
      for (int cut = 0; cut < len; ++cut)
        ASSERT_TRUE(!Read(record.substr(0, cut), asText, &used).CvData() && !used) << cut;
    }
  };
  ForEachShape(check);
  kxCurve exact = Arc(2, {1, 2});
  ASSERT_TRUE(exact.SetCano(0.01));
  check(exact);
  // These two lie in the parameter space of a surface; they show that the record keeps the space
  // type that check compares.
  const kxBez3 uv = {origin, xAxis, yAxis, xAxis + yAxis};
  check(kxCurve(new kxCvBez3(uv.data(), kxSpSurface), nullptr));
  check(kxCurve(new kxCvNurbs(3, 4, Clamped(3, {}).data(), uv.data(), 0, kxSpSurface), nullptr));
}

TEST_F(CurveRecord, DataThatWasCutOffRefusesToBeACurve) {
  int used = 0;
  // The ten characters end after the first number, so the constructor finds no counts or points.
  // It still leaves an object, which has to refuse each use below.
  kxCvCompo composite(kxTrue, "cvcompo 0 ", 10, &used);
  kxCvNurbs spline(kxTrue, "cvnurbs 0 ", 10, &used);
  for (kxCvData* data : std::initializer_list<kxCvData*>{&composite, &spline}) {
    EXPECT_EQ(data->IsValid(), kxStatInvalid);
    const std::function<void()> uses[] = {
        [&] { data->PosDrv(0.5, nullptr, nullptr, nullptr); },
        [&] { data->EndPnt(); },
        [&] { data->StrVec(); },
        [&] { data->BndBox(0); },
        [&] { data->Length(0, 1); },
        [&] { data->Knot(); },
        [&] { data->Copy(); },
        [&] { data->Encode(kxFalse, &used); },
        [&] { data->AdjPnt(kxPrmEnd, origin, kxCntNone, kxTrue); },
        [&] { data->Divide(0, 0.5, nullptr, nullptr, nullptr); },
        [&] { data->Reverse(); },
    };
    // Just the fact of an error is tested, not its name.
    for (const auto& use : uses) EXPECT_NE(Raised(use), "") << &use - uses;
  }
}

TEST_F(CurveRecord, RefusesWhatNoCurveIs) {
  const std::string two = " 2 0 0 0 1 0 0 ";
  // The kind selects the reader, which then expects its own tag: bez3 for 2, cvcompo for 3,
  // cvnurbs for 4. The counts have to agree as well: with no inner knot a composite needs two
  // points, and with one it needs three. A count of 2000000000 that the data can't fill is just a
  // record cut off, without an error.
  const struct {
    int kind;
    std::string data, error;
  } cases[] = {
      {2, "cvcompo 0 ", "InvFormat"},
      {2, "bez3    2 0 0 0 0 0 0 0 0 0 0 0 0 ", "InvFormat"},
      {3, "cvcompo 3 0" + two + two, "InvFormat"},
      {3, "cvcompo 0 -1" + two + two, "InvFormat"},
      {3, "cvcompo 0 0 1 0 0 0" + two, "Assert"},
      {3, "cvcompo 0 1 0.5" + two + two, "Assert"},
      {3, "cvcompo 0 2000000000 0.5" + two + two, ""},  // cut off
      {4, "cvnurbs 2 0 1 0 0 0 1 1 1 ", "InvFormat"},
      {4, "cvnurbs 0 -1 1 0 ", "Assert"},
      {4, "cvnurbs 0 0 0 0 0 0 ", "InvKnot"},
      {4, "cvnurbs 0 0 1023 0 ", "InvKnot"},
      {4, "cvnurbs 0 9999 3 0 ", "InvKnot"},
      {4, "cvnurbs 0 1 1 1.5 1 0 ", "InvKnot"},
      {15, "cvnurbs ", "NoModule"},
  };
  for (const auto& c : cases) {
    int used = 0;
    const std::string record = "curve   0 0 0.0 " + std::to_string(c.kind) + " " + c.data;
    EXPECT_EQ(Raised([&] { Read(record, kxTrue, &used); }), c.error) << c.data;
    // Nothing is reported as used, whether the record was cut off or raised an error.
    EXPECT_EQ(used, 0);
  }
}

// A damaged record is cut off, is refused with a kernel error, or is a curve that can be used.
TEST_F(CurveRecord, SurvivesDamage) {
  Dice dice;
  int usable = 0;
  ForEachShape([&](const kxCurve& curve) {
    for (int round = 0; round < 400; ++round) {
      const kxBool asText = round % 4 == 0;
      std::string record = RecordOf(curve, asText) + "\n";
      for (int hits = 1 + dice.Below(3); hits > 0; --hits) {
        // Odd rounds strike the first 80 bytes, where tags, counts and knots are. Those rounds are
        // binary, and a shape has at least four points, which alone take 96 bytes, so the index
        // stays inside.
        const int at = dice.Below(round % 2 ? 80 : record.size());
        // The arguments of Below, 14 and 8, must match the lengths of the two strings.
        record[at] = asText ? "0123456789-e. "[dice.Below(14)] : "\0\1\2\x40\x7f\x80\xf0\xff"[dice.Below(8)];
      }
      // The error, if there is one, is dropped: it is an allowed outcome of reading as well as of
      // using the curve.
      Raised([&] {
        int used = 0;
        kxCurve read = Read(record, asText, &used);
        if (!read.CvData()) return;
        ++usable;
        kxDoubleAry params;
        read.PassPnt(kxTsFull, 8, &params, nullptr, 0);
        read.Length(0, 1);
        read.ProjPnt(xAxis, nullptr, nullptr, nullptr, kxTrue, 0, kxFalse, 0);
        read.IsPlanar(nullptr, nullptr, 0);
        read.Reverse().Divide(0.3, 0.6, nullptr, nullptr, nullptr);
      });
    }
  });
  // Guards against a test in which nearly each record is refused. Seven shapes in two directions
  // with 400 rounds each make 5600 tries.
  EXPECT_GT(usable, 1000);
}

TEST_F(CurveRecord, TheCompactFormIsThatOfBSplines) {
  kxCvLib* const lib = kx_World->CvLib();
  const kxCurve spline = Dice().Spline(3, 5, 2).Curve();
  int len = 0;
  // Curves of another kind, and empty ones, give null and no error.
  EXPECT_EQ(lib->CompNurbs(Arc(1, {1}), &len), nullptr);
  EXPECT_EQ(lib->CompNurbs(kxCurve(), &len), nullptr);
  // The caller owns the array and frees it with delete[].
  const std::unique_ptr<char[]> record(lib->CompNurbs(spline, &len));
  EXPECT_TRUE(Follows(lib->UncompNurbs(record.get(), len), spline, 0, 1, 0));
  // One byte longer, so that a length of len + 1 still lies in memory and the refusal is due to
  // the length alone. The tolerance of 0 above asks for the very same points.
  const std::string longer = std::string(record.get(), len) + "x";
  for (const int wrong : {0, -1, len - 1, len + 1})
    EXPECT_EQ(Raised([&] { lib->UncompNurbs(longer.data(), wrong); }), "Assert");
}

TEST_F(CurveRecord, LevelZeroMakesSingleCubicsOnly) {
  kxCvLib* const lib = kx_World->CvLib(0);
  const kxBez3 points = {origin, xAxis, yAxis, zAxis};
  EXPECT_EQ(lib->Bez3(points.data(), 0.25).CvTol(), 0.25);
  EXPECT_EQ(Raised([&] { lib->Compo(4, Clamped(3, {}).data(), points.data(), 0, 0); }), "NoModule");
  EXPECT_EQ(Raised([&] { lib->Circ(xAxis, origin, zAxis, Numbers({1}), 0, 0); }), "NoModule");
  EXPECT_EQ(Raised([&] { lib->Nurbs(3, 4, Clamped(3, {}).data(), points.data(), 0, 0); }), "NoModule");
  // At the full level a length of 0 raises Assert, so here the level is checked before the
  // arguments.
  EXPECT_EQ(Raised([&] { lib->UncompNurbs(nullptr, 0); }), "NoModule");
}

}  // namespace
