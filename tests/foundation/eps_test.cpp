/*
 * Exercises kxEps, a set of tolerances whose values can be pushed and popped, and kxEpsGuard,
 * which does so for a scope. The fixture prepares a set with SetEps and publishes it through the
 * global kx_Eps, which the guard depends on; the one test without the fixture needs that pointer
 * to be null. Further tests cover refused changes, which must leave the values alone, the
 * comparisons with their squared variants, and matrix inversion by Gauss.
 */
#include "foundation/kxEps.h"

#include <gtest/gtest.h>

#include <limits>
#include <memory>

namespace {

constexpr double notANumber = std::numeric_limits<double>::quiet_NaN();

// Publishes a set, as the world does.
class Eps : public testing::Test {
 protected:
  // A set refuses pushes until SetEps has been called, so this comes before publishing. Three
  // zeros select the default values, with Eps1 at 1e-6.
  Eps() {
    eps.SetEps(0, 0, 0);
    kx_Eps = &eps;
  }
  // The global is cleared before the members are destroyed, so it does not outlive the set it
  // points to.
  ~Eps() override { kx_Eps = nullptr; }

  const std::unique_ptr<kxEps> owned = std::make_unique<kxEps>();
  kxEps& eps = *owned;
};

}  // namespace

TEST(EpsWithoutWorld, DefaultsStandIn) {
  ASSERT_EQ(kx_Eps, nullptr);
  EXPECT_EQ(kxCurEps().Eps1(), 1e-6);
  EXPECT_EQ(kxCurEps().Tol1(), 1e-3);
  EXPECT_EQ(kxCurEps().Eps0(), 1e-9);
  EXPECT_EQ(kxCurEps().EpsMdl(), 1e-6);
  EXPECT_THROW(kxEpsGuard(kxEpsKind::Eps1, 1e-5), NIMOKBInternalError);
}

TEST_F(Eps, SetEpsDerivesTheOtherValues) {
  eps.SetEps(100, 1e-4, 0);
  // Both Tol1 values expected in this test are the square root of Eps1: 0.01 for 1e-4 and 0.1 for
  // 0.01.
  EXPECT_EQ(eps.Tol1(), 0.01);
  EXPECT_EQ(eps.Eps0(), 1e-6);
  EXPECT_EQ(eps.EpsMdl(), 1e-4);
  EXPECT_EQ(eps.Eps1Sq(), 1e-4 * 1e-4);
  EXPECT_EQ(eps.EpsRatio(), 1e-6 / 1e-4);
  eps.SetEps(1000, 0.01, 0);
  EXPECT_EQ(eps.Tol1(), 0.1);
}

TEST_F(Eps, SetEpsRefusesWithoutAChange) {
  // The limits are met from both sides: a size of 99 fails where 100 is accepted, and an Eps1 of
  // 0.02 fails where 0.01 is. A zero size or a zero Eps1 beside other values is refused too,
  // although three zeros are fine. NaN compares false with everything, so a check of the form "too
  // small or too large" would let it through.
  const double refused[][3] = {{99, 1e-6, 0},           {1000, 1e-9, 0},       {1000, 0.02, 0},
                               {1000, 1e-3, 1e-4},      {1000, 1e-6, 1e-5},    {1000, 1e-6, 0.2},
                               {1e7, 1e-6, 0},          {1000, 0, 0},          {0, 1e-6, 0},
                               {notANumber, 1e-6, 0},   {1000, notANumber, 0}, {notANumber, notANumber, 0},
                               {1000, 1e-6, notANumber}};
  for (const auto& [size, eps1, tol1] : refused) {
    EXPECT_THROW(eps.SetEps(size, eps1, tol1), NIMOKBInputError) << size << " " << eps1 << " " << tol1;
  }
  EXPECT_EQ(eps.Eps1(), 1e-6);
  EXPECT_EQ(eps.Eps0(), 1e-9);

  // While a push is outstanding SetEps raises an internal error, not an input error. After the pop
  // the same call goes through.
  eps.PushTol1(0.01);
  EXPECT_THROW(eps.SetEps(100, 1e-4, 0), NIMOKBInternalError);
  EXPECT_EQ(eps.Eps1(), 1e-6);
  eps.PopTol1();
  eps.SetEps(100, 1e-4, 0);
}

TEST_F(Eps, PushAndPopNest) {
  const double comp = eps.Eps1Comp();
  for (double v : {1e-5, 1e-4, 1e-3}) eps.PushEps1(v);
  EXPECT_EQ(eps.Eps1Sq(), 1e-3 * 1e-3);
  // Pop returns the value it takes off, push the value it covers. After this pop 1e-4 is current
  // again, so pushing 2e-4 returns 1e-4. The derived square has to follow each step.
  EXPECT_EQ(eps.PopEps1(), 1e-3);
  EXPECT_EQ(eps.PushEps1(2e-4), 1e-4);
  EXPECT_EQ(eps.PopEps1(), 2e-4);
  EXPECT_EQ(eps.PopEps1(), 1e-4);
  EXPECT_EQ(eps.PopEps1(), 1e-5);
  EXPECT_EQ(eps.Eps1(), 1e-6);
  EXPECT_EQ(eps.Eps1Sq(), 1e-12);
  EXPECT_EQ(eps.Eps1Comp(), comp);
}

TEST_F(Eps, RefusedPushesAndPopsChangeNothing) {
  EXPECT_THROW(eps.PopEps0(), NIMOKBInternalError);
  EXPECT_THROW(eps.PushEpsMdl(1e-7), NIMOKBInternalError);
  EXPECT_THROW(eps.PushEps1(notANumber), NIMOKBInternalError);
  kxEps fresh;
  EXPECT_THROW(fresh.PushEps1(1e-5), NIMOKBInternalError);
  EXPECT_EQ(fresh.Eps1(), 1e-6);
  fresh.SetEps(0, 0, 0);

  // EpsMdl may not fall below Eps1, so it is raised first and taken back last. Popping it early
  // would bring back 1e-6 under an Eps1 of 1e-4.
  eps.PushEpsMdl(1e-3);
  eps.PushEps1(1e-4);
  EXPECT_THROW(eps.PopEpsMdl(), NIMOKBInternalError);  // would leave EpsMdl below Eps1
  EXPECT_EQ(eps.EpsMdl(), 1e-3);
  eps.PopEps1();
  EXPECT_EQ(eps.PopEpsMdl(), 1e-3);
  EXPECT_EQ(eps.EpsMdl(), 1e-6);
}

TEST_F(Eps, CopiesHaveTheirOwnStacks) {
  eps.PushEps1(1e-5);
  kxEps copy = eps;
  eps.PopEps1();
  eps.PushEps1(1e-4);
  eps.PushEps1(1e-3);
  // The copy still has 1e-5 on top, with 1e-6 beneath. If the stacks were shared, this pop would
  // return the 1e-3 pushed on the original.
  EXPECT_EQ(copy.PopEps1(), 1e-5);
  EXPECT_EQ(copy.PushEps1(1e-2), 1e-6);
  eps.PopEps1();
  EXPECT_EQ(eps.Eps1(), 1e-4);
}

TEST_F(Eps, GuardRestoresOnEveryPath) {
  {
    const kxEpsGuard outer(kxEpsKind::EpsMdl, 1e-4);
    EXPECT_EQ(eps.EpsMdl(), 1e-4);
    try {
      const kxEpsGuard inner(kxEpsKind::EpsMdl, 1e-3);
      // This push has no pop of its own, so the inner guard must go back to the depth it started
      // from and not just drop one value.
      eps.PushEpsMdl(1e-2);  // lost by the error
      kxErrInvCurve().Throw(__FILE__, __LINE__);
    } catch (const NIMError&) {
    }
    EXPECT_EQ(eps.EpsMdl(), 1e-4);
    // Even a value set directly within the outer guard's scope is gone when that guard ends and
    // 1e-6 returns.
    eps.SetEpsMdl(1e-5);
  }
  EXPECT_EQ(eps.EpsMdl(), 1e-6);
  eps.SetEps(0, 0, 0);  // nothing is outstanding
}

TEST_F(Eps, Comparisons) {
  // A tolerance of -1 stands for Eps1, while 0 asks for an exact comparison. A value equal to the
  // tolerance still counts as zero.
  EXPECT_TRUE(eps.IsZero(1e-6, -1));
  EXPECT_FALSE(eps.IsZero(1e-300, 0));
  EXPECT_FALSE(eps.IsPosi(1e-6, -1));
  EXPECT_TRUE(eps.IsNega(-2e-6, -1));
  EXPECT_TRUE(eps.IsZero2(1e-12, -1));
  EXPECT_FALSE(eps.IsPosi2(1e-12, 1e-6));
  // Names ending in 2 take two squares, those ending in 21 a square and a plain length. The root
  // of 4.000002 is about 2.0000005, so it differs from 2 by 5e-7, within 1e-6.
  EXPECT_TRUE(eps.IsSame2(4, 4.000002, 1e-6));
  EXPECT_TRUE(eps.IsSame21(1.000001, 1, 1e-6));
  EXPECT_FALSE(eps.IsSame21(1.000003, 1, 1e-6));
  EXPECT_EQ(eps.Compare(1, 1 + 1e-7, -1), 0);
  EXPECT_EQ(eps.Compare(1, 1.1, 0), -1);
  EXPECT_EQ(eps.Compare2(9, 4, 0.5), 1);
  // The root of 3 is about 1.73, which is less than 2, although 3 itself is greater.
  EXPECT_EQ(eps.Compare21(3, 2, 0.1), -1);
  EXPECT_THROW(eps.IsSame21(-1, 1, 0), NIMOKBInternalError);
  EXPECT_THROW(eps.Compare2(notANumber, 1, 0), NIMOKBInternalError);
}

TEST_F(Eps, Gauss) {
  // The first pivot is 0, so the inversion works only if rows are exchanged. The result is a new
  // array that the caller must release.
  double swap[] = {0, 1, 1, 0};
  const std::unique_ptr<double[]> same(eps.Gauss(swap, 2, -1));
  EXPECT_EQ(std::vector(same.get(), same.get() + 4), (std::vector<double>{0, 1, 1, 0}));
  // The entries are powers of two, so the inverse is exact and can be compared without a
  // tolerance.
  double general[] = {2, 0, 0, 0, 0, 4, 0, 8, 0};
  const std::unique_ptr<double[]> inverse(eps.Gauss(general, 3, -1));
  EXPECT_EQ(std::vector(inverse.get(), inverse.get() + 9),
            (std::vector<double>{0.5, 0, 0, 0, 0, 0.125, 0, 0.25, 0}));
  double singular[] = {1, 2, 2, 4};
  // The second row is twice the first. A singular matrix gives null, whereas an unsuitable
  // dimension is an error.
  EXPECT_EQ(eps.Gauss(singular, 2, -1), nullptr);
  EXPECT_THROW(eps.Gauss(singular, 1, -1), NIMOKBInternalError);
}
