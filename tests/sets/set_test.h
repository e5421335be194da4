// A model with history for the set operations, and what all of them must keep.
#pragma once

#include <array>
#include <limits>
#include <numbers>

#include "euler/kxEuler.h"
#include "history/kxHstOp.h"
#include "support/cornered.h"
#include "support/dump.h"
#include "support/maths.h"
#include "support/raised.h"
#include "support/sheets.h"
#include "support/world.h"

class SetTest : public WorldTest {
 protected:
  using WorldTest::WorldTest;

  // Runs a change as one step, which must leave a valid model that undo and redo restore exactly.
  template <class Change>
  void Step(Change change) {
    kxHstOp* const history = kx_World->HstOp();
    const std::string before = Dump(model);
    history->LcOpen(model, kxFalse, 0);
    change();
    history->LcClose(model, nullptr);
    ASSERT_EQ(model->IsValid(), kxStatOk);
    const std::string after = Dump(model);
    if (after == before) return;
    history->LcUndo(model);
    ASSERT_EQ(Dump(model), before);
    history->LcRedo(model);
    ASSERT_EQ(Dump(model), after);
  }

  // The error of a change, which must have left the model as it was.
  template <class Change>
  std::string Refusal(Change change) {
    const std::string before = Dump(model);
    kx_World->HstOp()->LcOpen(model, kxTrue, 0);
    const std::string error = Raised(change);
    EXPECT_EQ(Dump(model), before);
    kx_World->HstOp()->LcCancel(model);
    return error;
  }

  void StartAnew(double tol = 0) {
    kx_World->MdlOp()->DelMdl(std::exchange(model, NewModel(kxMdlHistory)), nullptr);
    if (tol > 0) kx_World->Euler()->ChgTol(model, tol);
  }

  // Shells, faces with a surface, edges and vertices.
  using Counts = std::array<int, 4>;
  Counts Count() const {
    Counts counts = {};
    for (const kxShell* shell = model->TopShl(); shell; shell = shell->NextShl()) {
      ++counts[0];
      kxRing::ForEach(shell->TopFc(), [&](const kxFace* face) { counts[1] += face->FcSf() != nullptr; });
      counts[2] += kxRing::Count(shell->TopEd());
      counts[3] += kxRing::Count(shell->TopVx());
    }
    return counts;
  }

  kxModel* model = NewModel(kxMdlHistory);
};

// A vector of any direction, no longer than the size.
inline kxVector Jitter(std::mt19937& random, double size) {
  std::uniform_real_distribution<double> part(-size / std::sqrt(3.0), size / std::sqrt(3.0));
  return {part(random), part(random), part(random)};
}

// How far the quarters and the middle of any side lie from those of the nearest edge.
inline double FarthestInside(const kxShell* shell, const kxBound& bound) {
  const auto farthest = [](const kxCurve& curve, const kxCurve& other) {
    double most = 0;
    for (const double t : {0.25, 0.5, 0.75}) {
      kxVector p, q;
      curve.PosDrv(t, &p, nullptr, nullptr);
      other.PosDrv(t, &q, nullptr, nullptr);
      most = std::max(most, (p - q).Length());
    }
    return most;
  };
  double most = 0;
  for (int i = 0; i < bound.Size(); ++i) {
    double nearest = std::numeric_limits<double>::infinity();
    kxRing::ForEach(shell->TopEd(), [&](const kxEdge* edge) {
      for (const kxHalf* half : {edge->LfHf(), edge->RtHf()})
        nearest = std::min(nearest, farthest(half->Curve3D(), bound[i]));
    });
    most = std::max(most, nearest);
  }
  return most;
}

// A flat ring of radius 3 to 4 with a narrow gap. Each side is moved by its own offset.
inline kxBound OpenRing(const std::array<kxVector, 4>& offsets) {
  const double half = 0.01, turn = 2 * std::numbers::pi - 2 * half;
  const kxVector z(0, 0, 1), start = kxVector(1, 0, 0).Rotate(z, half),
                             end = kxVector(1, 0, 0).Rotate(z, -half);
  const auto arc = [&](const kxVector& from, const kxVector& axis) {
    kxCurve curve = kxCurve().Circ(from, {}, axis, {&turn, 1, 0}, 1e-4, 0);
    EXPECT_TRUE(curve.SetCano(1e-3));
    return curve;
  };
  const kxBound ring = test::BoundOf({kxCurve().Line(3 * start, 4 * start, 0.0), arc(4 * start, z),
                                      kxCurve().Line(4 * end, 3 * end, 0.0), arc(3 * end, -z)});
  for (int i = 0; i < 4; ++i) ring[i].Move(offsets[i]);
  return ring;
}
