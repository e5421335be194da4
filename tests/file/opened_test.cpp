// Work that is done on a part as built, and on the same part after it was saved and opened: a file keeps
// single precision, but whoever opens it must be able to go on as before.
#include "../../examples/part.h"
#include "file/kxPrwFile.h"
#include "support/curves.h"
#include "support/raised.h"
#include "support/solids.h"
#include "support/world.h"

namespace {

using namespace test;

// Checks that a part gives the same answers before and after a round trip through kxPrwBuffer. One
// table pairs functions that build a shell with functions that work on it and sum up the outcome
// as text, in counts and rounded measures, so that small differences of precision don't show. For
// each pair and several distances from the origin, the test builds the part twice, sends one of
// the two through Opened, and compares the texts. An error raised by the work is compared in the
// same way as a result.
constexpr kxVector zAxis(0, 0, 1);

// Saves to a block in memory and reads a second model from it. The block is released on return,
// after RdMdl is done with it.
kxModel* Opened(kxModel* model) {
  char* block = nullptr;
  int size = 0;
  EXPECT_TRUE(kxPrwBuffer().WrMdl(block, size, model));
  const std::unique_ptr<char[]> owner(block);
  return kxPrwBuffer().RdMdl(block, size, nullptr);
}

// Parts.

// A wire along a curve, cut into a long part, two short ones and a very short one.
kxShell* CutWire(const kxCurve& curve) {
  kxShell* const wire = Wire(curve);
  for (const double t : {0.4, 0.2, 0.01}) {
    // Fetched anew each round, because t counts along the first edge as the cuts before have left
    // it.
    const kxHalf* const first = wire->TopEd()->LfHf();
    kxPoint cut = PointAt(test::PointAt(first->Curve3D(), t));
    Euler()->Mve(wire->TopEd()->LfHf(), &cut);
  }
  return wire;
}

kxCurve Wave(int degree) {
  const kxVector points[] = {{0, 0, 0}, {2, 5, 0}, {7, 4, 2}, {9, -3, 1}, {14, 0, 0}, {17, 2, -1}};
  // Six control points need 6 + degree + 1 knots. For degree 3 that is 10, of which the clamped
  // ends take 8 and leave 2 inside; for degree 2 it is 9, less 6, which leaves 3. Values like 0.2
  // and 0.3 change when rounded to single precision, 0.5 doesn't.
  const std::vector<double> inner = degree == 3 ? std::vector{0.3, 0.6} : std::vector{0.2, 0.5, 0.8};
  return kxCurve().Nurbs(degree, 6, Clamped(degree, inner).data(), points, 0, 0);
}

kxShell* Slot() {  // two lines and two half circles
  part::Faces slot;
  // Each half circle, of radius 2, starts in the direction in which the line before it ends, so
  // all four joints are smooth.
  slot.Add({part::Straight({0, 0, 0}, {10, 0, 0}), Exact(Arc({10, 0, 0}, {10, 2, 0}, zAxis, pi)),
            part::Straight({10, 4, 0}, {0, 4, 0}), Exact(Arc({0, 4, 0}, {0, 2, 0}, zAxis, pi))});
  return slot.Sew();
}

kxShell* EndOfABentSheet() {  // over a surface of its own, cut at the bend
  const kxVector corners[] = {{0, 0, 0}, {90, 0, 0}, {90, 0.5, 0}, {0.5, 0.5, 0}, {0.5, 70, 0}, {0, 70, 0}};
  const double ends[] = {0, 0, 1, 1};
  const kxVector net[] = {{0, 0, 0}, {90, 0, 0}, {0, 70, 0}, {90, 70, 0}};
  kxShell* const shell = Polyhedron({corners, corners + 6}, {0, 1, 2, 3, 4, 5, -1});
  // Walks round the outer loop to the corner at p. It must be given a corner of the loop, or it
  // never stops.
  const auto halfAt = [&](const kxVector& p) {
    kxHalf* half = shell->TopSf()->SfFc()->OutLp()->LpHf();
    while (!Place(half).IsSame(p, 0)) half = half->NextHf();
    return half;
  };
  Euler()->Xsf(shell->TopSf()->SfFc(), kxSurface().Nurbs(1, 1, 2, 2, ends, ends, net, 0));
  // Cuts the L from its outer corner to its inner one. Both faces then lie on the one flat
  // surface, which is much larger than they are: 90 by 70, against 90 * 0.5 + 0.5 * 69.5 = 79.75
  // covered.
  Euler()->Mef(halfAt(corners[0]), halfAt(corners[3]), nullptr);
  return shell;
}

kxShell* BentStrip() {  // flat parts with a surface of their own, and round bends between
  constexpr double length = 0.45, width = 0.7, radius = 0.35, angle = 0.8;
  const kxVector y(0, width, 0);
  const auto across = [&](const kxVector& p) { return part::Straight(p, p + y); };
  part::Faces strip;
  kxVector along(1, 0, 0);
  kxCurve last = across({});
  for (int i = 0; i < 12; ++i) {
    const kxVector start = last.StrPnt();
    kxCurve side = part::Straight(start, start + length * along);
    kxSurface surface;
    if (i % 2 == 0) {
      const double ends[] = {0, 0, 1, 1};
      const kxVector net[] = {start, side.EndPnt(), start + y, side.EndPnt() + y};
      surface.Nurbs(1, 1, 2, 2, ends, ends, net, 0);
    } else {
      // The axis changes sign from bend to bend, so the strip waves instead of curling up: the
      // direction turns by 0.8 at i = 1 and back at i = 3. The centre lies square to the direction
      // in which the strip arrives, which makes the bend start smoothly.
      const kxVector axis(0, i % 4 == 1 ? 1 : -1, 0), centre = start + radius * (axis % along);
      side = Exact(Arc(start, centre, axis, angle));
      surface = Exact(kxSurface().Revol(last, centre, axis, kxDoubleAry(&angle, 1, 1), 1e-4));
      // Only now, as the centre was found from the old direction. The next flat piece goes on
      // along the new one.
      along.Rotate(axis, angle);
    }
    const kxCurve next = across(side.EndPnt());
    kxCurve back = side.Copy();
    back.Move(y);
    // Once round the piece. The cross edge next comes back as last, reversed, in the following
    // piece, which gives Sew two matching edges.
    strip.Add({side, next, back.RevDir(), last.RevDir()}, surface);
    last = next;
  }
  return strip.Sew();
}

kxShell* TaperedBody() {  // with bent rims, half as large at the top, and straight edges between
  const kxVector corners[] = {{0, 0, 0}, {60, 0, 0}, {25, 50, 0}};
  kxCurve low[3], high[3], rail[3];
  for (int i = 0; i < 3; ++i) {
    // Points outward, a fifth as long as the side. The side from (0, 0) to (60, 0) gets (0, -12),
    // so its inner control points are (20, -12) and (40, -12).
    const kxVector a = corners[i], b = corners[(i + 1) % 3], out = 0.2 * ((b - a) % zAxis);
    low[i] = part::Bezier(a, (2 * a + b) / 3 + out, (a + 2 * b) / 3 + out, b);
    high[i] = low[i].Copy();
    high[i].Scale({30, 20, 0}, 0.5).Move({0, 0, 80});
    rail[i] = part::Straight(low[i].StrPnt(), high[i].StrPnt());
  }
  part::Faces body;
  // The rims run anticlockwise seen from above. The bottom takes them backwards to face down, the
  // top forwards to face up, and so each edge is used once in either direction.
  body.Add({low[2].RevDir(), low[1].RevDir(), low[0].RevDir()});
  body.Add({high[0], high[1], high[2]});
  for (int i = 0; i < 3; ++i) body.Add({low[i], rail[(i + 1) % 3], high[i].RevDir(), rail[i].RevDir()});
  return body.Sew();
}

// A sheet that an edge sweeps; the kernel fills it.
kxShell* Swept(const kxCurve& edge, const kxVector& way) {
  // Only the border is given: the edge, its shifted copy taken backwards, and two straight lines
  // that join their ends.
  const kxCurve far = kxCurve(edge.Copy()).Move(way);
  part::Faces sheet;
  sheet.Add({edge, part::Straight(edge.EndPnt(), far.EndPnt()), far.RevDir(),
             part::Straight(far.StrPnt(), edge.StrPnt())});
  return sheet.Sew();
}

// Work. Each answers what came out, or the error that refused it.

std::string JoinEdges(kxShell* shell) {  // where no other edge meets two of them
  const auto middle = [&]() -> kxHalf* {
    for (const kxVertex* vertex = shell->TopVx(); vertex; vertex = vertex->NextVx()) {
      // MateHf and NextHf lead to the next edge at the vertex. Back at the start after two steps
      // means exactly two edges; after one step it is the free end of a wire.
      kxHalf *const half = vertex->VxHf(), *const other = half->MateHf()->NextHf();
      if (other != half && other->MateHf()->NextHf() == half) return half;
    }
    return nullptr;
  };
  while (kxHalf* const half = middle()) Euler()->Kve(half, nullptr);
  const kxCurve curve = shell->TopEd()->LfHf()->Curve3D();
  return std::to_string(std::lround(curve.Length(0, 1))) +
         (curve.IsLine(nullptr, nullptr, 0) ? " straight" : " long");
}

// Nine rounds on the same wire, so that what one round leaves inexact is carried into the next.
// The answer is that of the last.
std::string CutAtRoundParameters(kxShell* shell) {  // and join again
  std::string result;
  for (int i = 1; i < 10; ++i) {
    kxHalf* const half = shell->TopEd()->LfHf();
    kxPoint cut = PointAt(test::PointAt(half->Curve3D(), i / 10.0));
    Euler()->Mve(half, &cut);
    result = JoinEdges(shell);
  }
  return result;
}

std::string JoinFaces(kxShell* shell) {
  // An edge between two different faces that both have a surface. The search below relies on there
  // being one.
  const auto isWithin = [](const kxEdge* edge) {
    const kxFace *const left = edge->LfHf()->HfLp()->LpFc(), *const right = edge->RtHf()->HfLp()->LpFc();
    return left != right && left->FcSf() && right->FcSf();
  };
  const kxEdge* edge = shell->TopEd();
  while (!isWithin(edge)) edge = edge->NextEd();
  Euler()->KillEd(edge->LfHf(), edge->RtHf(), nullptr, nullptr, nullptr);
  double area = 0;
  shell->SfArea(kxTsFull, 32, 0.1, kxMatrix(), &area);
  return std::to_string(std::lround(area)) + " in area";
}

std::string RevolveEdges(kxShell* shell) {  // each that is bent and flat, about its chord
  int count = 0;
  for (const kxEdge* edge = shell->TopEd(); edge; edge = edge->NextEd()) {
    const kxCurve& curve = *edge->EdCv();
    // The chord serves as the axis, so an edge whose ends nearly meet is passed over.
    const kxVector start = curve.StrPnt(), chord = curve.EndPnt() - start;
    if (chord.IsZero(1) || curve.IsLine(nullptr, nullptr, 0) || !curve.IsPlanar(nullptr, nullptr, 0))
      continue;
    const double angle = 1;
    // The surface itself is dropped; what counts is whether making it raises an error.
    kxSurface().Revol(curve, start, kxUnit(chord), kxDoubleAry(&angle, 1, 1), 1e-4);
    ++count;
  }
  return std::to_string(count) + " revolved";
}

std::string SameSurfaces(kxShell* shell) {  // of neighbours
  int count = 0;
  for (const kxEdge* edge = shell->TopEd(); edge; edge = edge->NextEd()) {
    const kxSurface *const left = edge->LfHf()->HfLp()->LpFc()->FcSf(),
                           *const right = edge->RtHf()->HfLp()->LpFc()->FcSf();
    count += left && right && left->IsSame(*right, kxTrue, 0);
  }
  return std::to_string(count) + " alike";
}

// The answer is the same word each time, so the comparison is about errors: Mve has to accept
// points of the surface's line v = 0 as points of the border.
std::string SplitAtLineOfSurface(kxShell* shell) {  // of one that is stored
  const kxFace* face = shell->TopFc();
  while (!face->FcSf()->SfData() || face->FcSf()->IsCano(nullptr, nullptr, kxTrue)) face = face->NextFc();
  for (const double u : {0.1, 0.4, 0.7}) {
    kxPoint start = PointAt(At(*face->FcSf(), u, 0));
    kxHalf* nearest = nullptr;
    double least = 1e300;
    kxRing::ForEach(face->OutLp()->LpHf(), [&](kxHalf* half) {
      // Starts as large as least, so that an edge for which no distance is found can't be chosen.
      double distance = 1e300;
      half->Curve3D().ProjPnt(start.PosPrm(), nullptr, nullptr, &distance, kxTrue, 0, kxFalse, 0);
      if (distance < least) least = distance, nearest = half;
    });
    Euler()->Mve(nearest, &start);
  }
  return "split";
}

std::string SmoothJoints(kxShell* shell) {
  int count = 0;
  for (const kxEdge* edge = shell->TopEd(); edge; edge = edge->NextEd()) {
    // Each half is held against the next in its own loop, so a joint is looked at from both sides.
    for (const kxHalf* half : {edge->LfHf(), edge->RtHf()})
      count += half->CntStat(half->NextHf(), kxCntTangent) != kxCntNone;
  }
  return std::to_string(count) + " smooth";
}

// Counts straight edges, bent ones that lie in the plane they report, vertices in those planes,
// and matches between edges.
std::string Shapes(kxShell* shell) {
  int lines = 0, flat = 0, onPlanes = 0, alike = 0;
  for (const kxEdge* edge = shell->TopEd(); edge; edge = edge->NextEd()) {
    const kxCurve& curve = *edge->EdCv();
    kxVector p, normal;
    lines += curve.IsLine(nullptr, nullptr, 0);
    if (curve.IsLine(nullptr, nullptr, 0) || !curve.IsPlanar(&p, &normal, 0)) continue;
    flat += curve.OnPlane(p, normal, 0);
    for (const kxVertex* vertex = shell->TopVx(); vertex; vertex = vertex->NextVx())
      onPlanes += vertex->VxPt()->OnPlane(p, normal);
    for (const kxEdge* other = edge->NextEd(); other; other = other->NextEd()) {
      // Both directions, as equal edges may run opposite ways. The copy is moved to the same
      // start, so that only shape and direction decide.
      for (const kxHalf* half : {other->LfHf(), other->RtHf()}) {
        kxCurve moved = half->Curve3D().Copy();
        alike += curve.IsSame(moved.Move(curve.StrPnt() - moved.StrPnt()), kxTrue, 0);
      }
    }
  }
  return testing::PrintToString(std::array{lines, flat, onPlanes, alike});
}

std::string FineMeshes(kxShell* shell) {
  const kxEpsGuard fine(kxEpsKind::Tol1, 1e-5);
  int count = 0;
  for (const kxFace* face = shell->TopFc(); face; face = face->NextFc())
    count += face->FcSf()->Polygon(kxTrue, kxTriTriangle, kxExtNone, kxTsFull, 32, 0.001, 0).IdxSize() > 0;
  return std::to_string(count) + " meshes";
}

std::string Volume(kxShell* shell) {
  double volume = 0;
  shell->Volume(kxTsFull, 32, 0.005, kxMatrix(), &volume, nullptr, nullptr);
  return std::to_string(std::lround(volume)) + " in volume";
}

std::string ExactFaces(kxShell* shell) {
  int count = 0;
  for (const kxFace* face = shell->TopFc(); face; face = face->NextFc()) {
    if (!face->FcSf()) continue;
    // Named, so that it lives while the surface is questioned.
    const kxSfIntpl held(face->FcSf(), kxFalse);
    count += face->FcSf()->IsCano(nullptr, nullptr, kxTrue);
  }
  return std::to_string(count) + " exact";
}

// Meant for a swept sheet, whose opposite edges are equal but for a shift: two waves and two
// lines.
std::string AlikeEdges(kxShell* shell) {
  return std::to_string(Euler()->ChkTrsCv(shell, "_#Class", "_#Matrix", 0)) + " classes";
}

class OpenedPart : public WorldTest {};

TEST_F(OpenedPart, TakesTheSameWork) {
  const struct {
    const char* name;
    kxShell* (*make)();
    std::string (*work)(kxShell*);
  } cases[] = {
      {"a straight edge",
       [] {
         return CutWire(part::Straight({0, 0, 0}, {0.3, 0.4, 1.2}));
       },
       JoinEdges},
      {"a cubic edge",
       [] {
         return CutWire(part::Bezier({0, 0, 0}, {30, 40, 0}, {60, 0, 9}, {90, 0, 0}));
       },
       JoinEdges},
      {"an edge of cubics",
       [] {
         // Radius 9 and 5 radians make a length of 45, which the joined edge should show again.
         return CutWire(Arc({9, 0, 0}, {}, zAxis, 5));
       },
       JoinEdges},
      {"a quadratic edge", [] { return CutWire(Wave(2)); }, JoinEdges},
      {"a cubic B-spline edge", [] { return CutWire(Wave(3)); }, JoinEdges},
      {"an edge with round knots", [] { return Wire(Wave(2)); }, CutAtRoundParameters},
      {"a border", part::Make, SplitAtLineOfSurface},
      {"edges as profiles", part::Make, RevolveEdges},
      {"flat and round neighbours", BentStrip, SameSurfaces},
      {"parts of a flat face", EndOfABentSheet, JoinFaces},
      {"a chain of smooth edges", Slot, SmoothJoints},
      {"edges of a solid", part::Make, Shapes},
      {"faces to mesh finely", part::Make, FineMeshes},
      {"filled faces", TaperedBody, Volume},
      {"a long rounded corner",
       [] {
         return Swept(Exact(Arc({2, 0, 0}, {}, zAxis, pi / 2)), {0, 0, 500});
       },
       ExactFaces},
      {"edges that are alike",
       [] {
         return Swept(Wave(3), {0, 0, 9});
       },
       AlikeEdges},
  };
  for (const auto& [name, make, work] : cases) {
    // Single precision gets coarser with distance: its steps are about 0.00003 at 300 and 0.00012
    // at 1500.
    for (const double away : {0.0, 300.0, 1500.0}) {
      const auto outcome = [&](bool isOpened) {
        kxModel* model = NewModel(kxMdlPlain);
        kxShell* const shell = make();
        // A turn about a slanted axis, so that edges and planes don't stay parallel to the axes,
        // where coordinates would be round numbers.
        Euler()->RotShl(shell, {}, kxUnit(kxVector(1, 2, 3)), 0.7);
        Euler()->MvShl(shell, {away, -away / 2, away / 3});
        Body({shell});
        // The work runs on the current model, so the opened one has to take over first. From here
        // shell still belongs to the part as built, which is why the work gets the shell from
        // model.
        if (isOpened) Euler()->ChgMdl(model = Opened(model));
        std::string result;
        const std::string error = Raised([&] { result = work(model->TopShl()); });
        return error.empty() ? result : error;
      };
      EXPECT_EQ(outcome(true), outcome(false)) << name << ", " << away << " from the origin";
    }
  }
}

}  // namespace
