// Polynomials, knot vectors and the search for a span.
#include "shapes.h"

using namespace test;

namespace {

using KnotVector = WorldTest;

// Each knot is listed once, with its multiplicity beside it. The count comes from knots alone, so
// mults must be at least as long.
QyKnotVector Distinct(int degree, const std::vector<double>& knots, const std::vector<short>& mults) {
  return {degree, static_cast<int>(knots.size()), knots.data(), mults.data()};
}

// Here knots repeat in the sequence, and its length fixes the number of control points: 9 entries
// of degree 2 make 9 - 2 - 1 = 6. Entries closer than tol become one knot.
QyKnotVector Full(int degree, const std::vector<double>& sequence, double tol = 1e-9) {
  const int size = sequence.size();
  return {degree, size - degree - 1, size, sequence.data(), tol};
}

bool Are(const QyKnotVector& found, int degree, const std::vector<double>& knots,
         const std::vector<short>& mults) {
  const QyKnotVector expected = Distinct(degree, knots, mults);
  return found.IsSame(&expected);
}

TEST(Polynomial, IsEvaluatedAndChanged) {
  const double coefs[] = {1, 2, 3};
  // Coefficients go by rising power of x - 1. At 3 that is 2, so the value is 1 + 4 + 12 = 17, the
  // first derivative 2 + 12 = 14 and the second 6.
  QyPolynom p(2, coefs, 1);
  double value = 0, d1 = 0, d2 = 0;
  p.Eval(3, QyPolynom::value | QyPolynom::deriv2, &value, nullptr, &d2);
  p.Eval(3, QyPolynom::deriv1, nullptr, &d1, nullptr);
  EXPECT_TRUE(value == 17 && d1 == 14 && d2 == 6);
  EXPECT_TRUE(p.Value(3) == 17 && p.Deriv1(3) == 14 && p.Deriv2(3) == 6);

  // Starts as zero of degree 0 about another origin. Adding p must raise the degree and expand p
  // about -2, leaving its values as they were.
  QyPolynom sum(0, nullptr, -2);
  sum.Add(p);
  sum.Scale(2);
  EXPECT_TRUE(sum.Degree() == 2 && sum.Origin() == -2 && sum.Value(3) == 34 && sum.Value(1) == 2);
  // The new value at x is the old one at 0.5x, so the origin goes from 1 to 2 and 17 is now found
  // at 6.
  p.ScaleVar(0.5);
  EXPECT_TRUE(p.Origin() == 2 && p.Value(6) == 17);
  p.Clear();
  EXPECT_EQ(p.Value(6), 0);
  // The origin 2 outlasts Clear: at 4 the new coefficients see 4 - 2 = 2 and give 17 again.
  p.SetCoef(2, coefs);
  EXPECT_EQ(p.Value(4), 17);
}

TEST_F(KnotVector, APolynomialOfTwoVariablesHasItsDerivatives) {
  const double coefs[] = {1, 2, 3, 4, 5, 6};
  QyPolynomXY p(1, 2, coefs, 1, -1);  // 1 + 2y + 3y² + x (4 + 5y + 6y²), at x = 2 and y = 3
  EXPECT_EQ((std::array{p.Value(3, 2), p.DerivX(3, 2), p.DerivY(3, 2), p.DerivXX(3, 2), p.DerivXY(3, 2),
                        p.DerivYY(3, 2)}),
            (std::array<double, 6>{180, 73, 102, 0, 41, 30}));
  p.SetCoef(2, 1, coefs);  // 1 + 2y + x (3 + 4y) + x² (5 + 6y)
  p.SetOrigin(0, 0);
  EXPECT_TRUE(p.Value(2, 3) == 129 && p.DerivXX(2, 3) == 46 && p.DerivYY(2, 3) == 0);
  EXPECT_EQ(Raised([&] { p.SetCoef(1, 1, nullptr); }), "NoMemory");
}

TEST_F(KnotVector, MergesTheKnotsOfASequence) {
  // 0.3 and 0.3005 are closer than 1e-3 and become one double knot, which takes the later value.
  EXPECT_TRUE(Are(Full(2, {0, 0, 0, 0.3, 0.3005, 0.7, 1, 1, 1}, 1e-3), 2, {0, 0.3005, 0.7, 1}, {3, 2, 1, 3}));
  // The 9s at either side are not read as knots: the first entry and the one at index 3 bound the
  // curve and get full multiplicity.
  EXPECT_TRUE(Are(Full(2, {2, 9, 9, 5, 9, 9}), 2, {2, 5}, {3, 3}));
  const QyKnotVector snapped = Full(1, {1e-20, 1e-20, 1 - 1e-12, 1 - 1e-12});
  EXPECT_TRUE(snapped.Knots()[0] == 0 && snapped.Knots()[1] == 1);
  EXPECT_TRUE(Full(3, Clamped(3, {0.5, 0.5, 0.5})).HasFullMultKnot());
  EXPECT_FALSE(Full(3, Clamped(3, {0.5, 0.5})).HasFullMultKnot());
}

TEST_F(KnotVector, RefusesWhatBreaksItsRules) {
  // Returns the name of the error, or an empty string if the knots are accepted.
  const auto evenly = [](int degree, int count, short mult) {
    std::vector<double> knots(count);
    std::iota(knots.begin(), knots.end(), 0);
    std::vector<short> mults(count, mult);
    mults.front() = mults.back() = degree + 1;
    return Raised([&] { Distinct(degree, knots, mults); });
  };
  // These two lie just inside the limits of 10000 knots and degree 64. Size counts as well: degree
  // 7 with sevenfold knots stays within both, but its 69994 control points are too many.
  EXPECT_EQ(evenly(3, 10000, 3), "");
  EXPECT_EQ(evenly(64, 2, 1), "");
  for (const std::string& error : {evenly(3, 10001, 1), evenly(7, 10000, 7), evenly(65, 2, 1),
                                   evenly(0, 2, 1), evenly(2, 3, 0), evenly(2, 3, 4), evenly(2, 1, 1)})
    EXPECT_EQ(error, "InvKnot");
  // In order: falling knots, one that isn't a number, an inner knot on the start, one on the end,
  // too few entries and an infinite end.
  const std::vector<double> sequences[] = {Clamped(2, {0.6, 0.4}), Clamped(2, {notANumber}),
                                           Clamped(2, {0}),        Clamped(2, {1}),
                                           {0, 0, 0, 1, 1},        {0, 0, 0, INFINITY, INFINITY, INFINITY}};
  for (const auto& bad : sequences) EXPECT_EQ(Raised([&] { Full(2, bad); }), "InvKnot") << &bad - sequences;
  EXPECT_EQ(Raised([] { Distinct(2, {0, 1}, {3, 2}); }), "InvKnot");

  // These knots are valid, but reversing would put 2e-16 beside 5, where doubles are about 9e-16
  // apart, and the two would fall together. Spans and knots count from 1, so span 3 of two and
  // knot 0 don't exist. After each refusal the knots must be as before.
  QyKnotVector knots = Distinct(2, {0, 2e-16, 5}, {3, 1, 3});
  const QyKnotVector before = knots;
  EXPECT_EQ(Raised([&] { knots.Reparam(0, 1); }), "InvKnot");
  EXPECT_EQ(Raised([&] { knots.Reverse(); }), "InvKnot");
  EXPECT_EQ(Raised([&] { QyKnotVector(knots, 0, 1); }), "InvKnot");
  EXPECT_EQ(Raised([&] { knots.SpanBasis(3); }), "InvKnot");
  EXPECT_EQ(Raised([&] { knots.Mult(0); }), "InvKnot");
  EXPECT_TRUE(knots.IsSame(&before));
}

TEST_F(KnotVector, ItsBasisFollowsEveryChange) {
  Dice dice;
  const PlainSpline spline = dice.Spline(4, 6, 3);
  // Evaluates by hand, as the sum of basis functions times control points, where t from 0 to 1
  // maps to start + t * width. A negative width means reversed knots, whose control points are
  // then taken from the back.
  const auto expectSpline = [&](const QyKnotVector& knots, double start, double width) {
    for (const double t : {0.03, 0.4, 0.62, 0.99}) {
      double offset;
      int span;
      knots.FindSpan(start + t * width, offset, span);
      kxVector sum;
      int i = knots.SpanFirstCtl(span) - 1;
      for (const QyPolynom& function : knots.SpanBasis(span)) {
        sum += function.Value(offset) * spline.points[width > 0 ? i : knots.CtlNum() - 1 - i];
        ++i;
      }
      EXPECT_TRUE(Near(sum, spline.At(t)));
    }
  };
  QyKnotVector knots = Full(4, spline.knots);
  expectSpline(knots, 0, 1);
  // The copy is stretched by 2 and shifted by 3, so 0 to 1 becomes 3 to 5, while knots itself
  // still runs from 0 to 1.
  expectSpline(QyKnotVector(knots, 2, 3), 3, 2);
  knots.Reparam(-1, 4);
  expectSpline(knots, -1, 5);
  // Reversing keeps the range -1 to 4, so the old start is now found at 4 and the curve runs down
  // from there.
  knots.Reverse();
  expectSpline(knots, 4, -5);
}

TEST(SpanIndex, FindsWhatASearchThroughAllKnotsFinds) {
  Dice dice;
  for (const int count : {2, 3, 6, 7, 500}) {
    // The ninth power pushes most values close to 3, where 0.5 becomes 0.002, so spans of very
    // different widths stand side by side.
    for (const double power : {1, 9}) {  // even, and crowded at one end
      std::vector<double> knots(count);
      for (double& knot : knots) knot = 3 + std::pow(dice.Between(0.1, 1), power);
      std::ranges::sort(knots);
      const kxSpanIndex index(knots);
      for (const double knot : knots) {
        for (const double t :
             {knot, std::nextafter(knot, 0), std::nextafter(knot, 9), knot + 1e-3, -1e300, 1e300}) {
          // Left counts the inner knots below t, Right also those equal to t: for 3.2, 3.5, 3.9
          // and t = 3.5 they give 0 and 1. The first and the last knot aren't counted, so a t far
          // outside still gives the first or the last span.
          ASSERT_EQ(index.Left(knots, t),
                    std::count_if(&knots[1], &knots.back(), [t](double k) { return k < t; }));
          ASSERT_EQ(index.Right(knots, t),
                    std::count_if(&knots[1], &knots.back(), [t](double k) { return k <= t; }));
        }
      }
      // Every comparison with a value that isn't a number is false, and the search must still end
      // at a valid span, the first.
      EXPECT_EQ(index.Left(knots, notANumber), 0);
    }
  }
}

}  // namespace
