// Reading binary model files that are made by hand: sound ones, damaged ones, and those that need repair.
#include <gtest/gtest.h>

#include <cmath>
#include <numbers>
#include <random>
#include <sstream>

#include "carried.h"
#include "curve/kxCurve.h"
#include "curve/kxPoint.h"
#include "euler/kxEuler.h"
#include "file/kxPrwBodyR.h"
#include "file/kxPrwFile.h"
#include "file/kxPrwRepair.h"
#include "foundation/kxLog.h"
#include "support/failing_heap.h"
#include "support/model_bytes.h"
#include "support/raised.h"
#include "support/scratch_folder.h"
#include "support/world.h"
#include "surface/kxSurface.h"

using namespace bytes;

namespace {

constexpr double pi = std::numbers::pi;

// The failure message shows only the first of the two vectors, so pass the value under test first
// and the expected one second.
testing::AssertionResult Near(const kxVector& a, const kxVector& b, double tol = 1e-5) {
  if (a.IsSame(b, tol)) return testing::AssertionSuccess();
  return testing::AssertionFailure() << a.X() << ' ' << a.Y() << ' ' << a.Z();
}
// The curve is evaluated at t, which runs from 0 at its start to 1 at its end. The two null
// pointers stand for derivatives that aren't wanted.
kxVector At(const kxCurve* curve, double t) {
  kxVector point;
  curve->PosDrv(t, &point, nullptr, nullptr);
  return point;
}
kxVector At(const kxSurface* surface, double u, double v) {
  kxVector point;
  surface->PosDrv(u, v, &point);
  return point;
}
kxVector Normal(const kxSurface* surface) {
  kxVector point, normal;
  surface->PosDrv(0.5, 0.5, &point, nullptr, nullptr, &normal);
  return normal;
}
const kxVector& Position(const kxVertex* vertex) { return vertex->VxPt()->PosPrm(); }
// In the order faces, edges, vertices. A closed cube gives 6, 12, 8. A single open triangle gives
// 2, 3, 3, because the outside of its loop counts as a face too.
std::array<int, 3> Counts(const kxShell* shell) {
  return {kxRing::Count(shell->TopFc()), kxRing::Count(shell->TopEd()), kxRing::Count(shell->TopVx())};
}
template <class Value>
Value ValueOf(const kxElem* element, const char* name) {
  // An attribute that is missing, or that holds any number of values but one, gives -1, so a test
  // can tell it from the value it expects. The class of the data isn't checked before the cast:
  // Value must be the type that the attribute stores, int for records made by Ints.
  const kxPtr<kxAtData> attribute = element->GetAttr(name);
  return attribute && attribute->AtSize() == 1 ? *static_cast<const Value*>(attribute->AtData()) : Value(-1);
}

// Each test gets its own world from WorldTest, and what the library traces meanwhile goes to a
// stream that Traced can search.
class Reading : public WorldTest {
 protected:
  Reading() { NIMPGXOutput::Redirect(&trace); }
  // This runs before the members are destroyed, so the library never holds a pointer to a stream
  // that is gone.
  ~Reading() override { NIMPGXOutput::Redirect(nullptr); }

  // Gives null for a file that ends too early, while other damage raises. Read(Shell) goes
  // straight on to the top shell and so is meant for sound files only.
  kxModel* Read(const Bytes& file) {
    const std::vector<char> block(file.begin(), file.end());  // with nothing behind its end
    // The data pointer of an empty vector may be null, so an empty file is passed as a literal of
    // length 0.
    return kxPrwBuffer().RdMdl(block.empty() ? "" : block.data(), block.size(), &level);
  }
  kxShell* Read(const Shell& shell) { return Read(FileOf(shell))->TopShl(); }
  bool Traced(const char* text) { return trace.str().find(text) != std::string::npos; }

  // What a failed read must leave as it is.
  static auto State() {
    // Reserves a work bit and gives it back at once, just to learn which one is free next. A read
    // that kept a bit for itself would change this number.
    const int freeBit = kx_World->RsvWork(kxFalse);
    kx_World->CanWork(freeBit);
    return std::tuple(kx_World->AllMdl().Size(), kx_World->CurMdl(), kx_Eps->EpsMdl(), kx_Eps->Eps1(),
                      kx_World->AttrSize(kxAtLogged), kx_World->AttrSize(kxAtPlain), freeBit);
  }

  std::ostringstream trace;
  // Set by Read to the level of the file. After a read that raised, it is expected to be 0.
  unsigned level = 0;
};

// Wires with one curve of each kind from the point 0 to the point 1, and the middle of that curve.
std::vector<std::pair<Shell, kxVector>> Curves() {
  // Points 0 and 1 are the ends of each wire, 2 and 6 serve as centres, 3 and 7 give the axis of a
  // circle upwards or downwards, 4 is a tangent or a control point, and 5 a point to pass through.
  const Shell ends(
      {{10, 0, 0}, {0, 10, 0}, {0, 0, 0}, {0, 0, 1}, {0, 0, 24}, {3, 3, 3}, {5, 5, 0}, {0, 0, -1}});
  const auto wire = [&](const Bytes& curve) { return Shell(ends).Edge(0, 1, curve); };
  // The middle of an arc about the origin with radius 10 lies at 10 times the cosine of 45
  // degrees, 7.07, in x and y. The long way round has its middle on the opposite side, at -7.07.
  const double d = std::sqrt(50);
  // The middles are worked out by hand. The circle about (5, 5, 0) is a half turn and passes (10,
  // 10, 0). The cubic has the tangents (0, 0, 24) and zero, which lift its middle by 24 / 8 = 3.
  // The B-spline weighs its control points by 1/4, 1/2 and 1/4, which gives (2.5, 2.5, 12).
  return {
      {wire(""), {5, 5, 0}},
      {wire(U1({2, 0x08, 2})), {d, d, 0}},
      {wire(U1({2, 0x18, 2})), {-d, -d, 0}},
      {wire(Circle(2, 7)), {-d, -d, 0}},
      {wire(Circle(6, 3)), {10, 10, 0}},
      {wire(U1({3, 4, 2})), {5, 5, 3}},
      {wire(U1({4}) + List({5}) + List({4, 4, 4}) + U4(1) + F4({0.5})), {3, 3, 3}},
      {wire(U1({5, 1, 2, 0, 0}) + List({4})), {2.5, 2.5, 12}},
  };
}

// Surface records, each with its points at (0, 0) and (1, 0.5). They needn't fit their face.
struct SurfaceCase {
  Bytes record;
  kxVector origin, middle;
};
// The surface record refers to points by index: 0 to 3 are the corners of the square, and the
// three added ones serve as axis, origin or corner. The flags are joined to hasSurface, so a
// caller can ask for a reversed, infinite or shared surface.
Shell Carrier(const Bytes& record, int flags = 0) {
  Shell shell = Square();
  for (const kxVector& v : {kxVector(0, 0, 4), {0, 0, 0}, {10, 10, 4}}) shell.Add(v);  // 4 to 6
  return shell.Face(hasSurface | flags, {0, 1, 2, 3}, record);
}
std::vector<SurfaceCase> Surfaces() {
  // A frame has its origin in point 0, its first direction towards point 1, which is 10 away, and
  // its axis towards point 4, which is 4 up.
  const auto frame = [](int type, int flag) { return U1({type, flag, 0, 1, 4}); };
  const Bytes linear = U1({1, 0, 0});
  // Examples: a quarter turn of the cylinder ends at (0, 10), and half its height is 2. With flag
  // 1 the two parameters change places, so u = 1 is the far end of the axis and v = 0.5 is half
  // the turn. The cone goes from radius 1 to 3, so it has 2 in the middle. The torus with radii 7
  // and 2 is 9 from the axis outside and 5 inside.
  return {
      {U1({2, 4, 1, 3}), {0, 0, 4}, {10, 5, 4}},
      {frame(4, 0) + F4({pi / 2}), {10, 0, 0}, {0, 10, 2}},
      {frame(4, 2) + F4({pi}), {10, 0, 4}, {-10, 0, 2}},
      {frame(4, 1) + F4({pi}), {10, 0, 4}, {0, 10, 0}},
      {frame(5, 0) + F4({pi, 1, 3}), {1, 0, 0}, {-2, 0, 2}},
      {frame(5, 2) + F4({2 * pi, 6, 0}), {0, 0, 4}, {3, 0, 2}},
      {frame(3, 0) + F4({pi, 1.5 * pi, 2.5 * pi}), {0, 0, -10}, {-10, 0, 0}},
      {frame(3, 2) + F4({pi / 2, pi / 2, 1.5 * pi}), {0, 0, 10}, {0, 10, 0}},
      {frame(6, 0) + F4({7, 2, pi, 0, 2 * pi}), {9, 0, 0}, {-5, 0, 0}},
      {U1({7, 1}) + U4(0) + List({0, 1}) + List({3, 1}) + U1({4}), {0, 0, 0}, {10, 0, 2}},
      {U1({7, 0}) + U4(0) + U4(0) + List({0, 1, 3, 2}) + List({1, 1, 1, 1}) + List({3, 3, 3, 3}) + List({}),
       {0, 0, 0},
       {10, 5, 0}},
      {U1({8, 1}) + linear + linear + List({0, 1, 3, 6}), {0, 0, 0}, {10, 5, 2}},
  };
}

// A wire with a reference before its master, which is a B-spline of three control points.
Shell SharedCurves(int mode = 0x11) {
  // Points 3 and 4 are the ends of the copy. They are off by 0.0002 and 0.0001 from where the
  // reference puts them, so that a test can see whether the copy is fitted to its vertices.
  Shell wire({{1, 0, 0}, {3, 0, 0}, {2, 2, 0}, {-3, 0, 5.0002}, {-1, 0.0001, 5}});
  // With the mode 0x11 the copy is mirrored in x and runs backwards, then it is moved up by 5: the
  // end (3, 0, 0) of the master becomes the start (-3, 0, 5) of the copy. The ID 1 << 30 ties the
  // two together, though the master comes later.
  wire.Edge(3, 4, U1({1}) + U4(1 << 30) + U1({mode}) + F4({0, 0, 5}));
  return wire.Edge(0, 1, U1({5, 1, 2, 0, 0}) + List({2}) + U4(1 << 30), 2 | hasId);
}

// Shells with circle records whose ends fall together, and the length of all their edges: some of these
// circles are whole, others are arcs without extent.
struct RoundCase {
  const char* name;
  Shell shell;
  double length;
};
std::vector<RoundCase> RoundShells() {
  // Points 1 and 2 coincide, as do 4 and 5. This makes the circles between them ambiguous: only
  // the rest of the outline tells whether they are whole.
  Shell prism({{10, 0, 0}, {-10, 0, 0}, {-10, 0, 0}, {10, 0, 5}, {-10, 0, 5}, {-10, 0, 5}});
  const int foot = prism.Add({0, 0, 0}), head = prism.Add({0, 0, 5}), z = prism.Add({0, 0, 1});
  Shell disc = prism;
  // The two half turns already close the disc, so a third circle record from 1 to 2 must be an arc
  // without extent. The length is 2 * pi * 10 = 20 * pi, not twice that.
  disc.Face(flat, {0, 1, 2}).Edge(0, 1, Circle(foot, z)).Edge(2, 0, Circle(foot, z));
  Shell tube = prism;
  // Three walls, of which the one between 1 and 2 has no width. The three upright edges add 15 to
  // the two circles of 20 * pi.
  for (const auto& [i, j] : {std::pair(0, 1), {1, 2}, {2, 0}})
    tube.Face(0, {i, j, j + 3, i + 3}).Edge(i, j, Circle(foot, z)).Edge(i + 3, j + 3, Circle(head, z));
  prism = tube;
  // The closing faces use edges that the walls have already, so the total length stays the same.
  prism.Face(flat, {2, 1, 0}).Face(flat, {3, 4, 5});

  // A ring from radius 7 to 13, cut along the x axis. Both circles are whole, 26 * pi + 14 * pi,
  // and the slit counts twice with its length of 6.
  const Shell seam({{13, 0, 0}, {13, 0, 0}, {7, 0, 0}, {7, 0, 0}, {0, 0, 0}, {0, 0, 1}});
  const Shell ends({{-5, 0, 0}, {0, 0, 0}, {0, 0, 0}, {5, 0, 0}, {0, 3, 0}, {0, 0, 1}});
  // The second face is rolled into an eye of radius 3 at the end of the plate. Its two circles are
  // whole and give 12 * pi. The plate has straight edges of 60, and the far side of the rolled
  // face adds 10.
  Shell hinge({{0, -5, 0}, {20, -5, 0}, {20, 5, 0}, {0, 5, 0}, {20, -5, 0}, {20, 5, 0}});
  const int near = hinge.Add({20, -5, 3}), far = hinge.Add({20, 5, 3}), y = hinge.Add({0, 1, 0});
  hinge.Face(flat, {0, 1, 2, 3}).Face(0, {1, 4, 5, 2}).Edge(1, 4, Circle(near, y)).Edge(2, 5, Circle(far, y));
  Shell rim({{10, 0, 0},
             {10, 0, 0},
             {10, 0, 0},
             {10, 0, 5},
             {10, 0, 5},
             {10, 0, 5},
             {0, 0, 0},
             {0, 0, 5},
             {0, 0, 1}});
  // Both walls start and end at the same place, so one has to take the whole turn and the other
  // none. If both were whole, the circles would add up to 80 * pi instead of 40 * pi.
  for (const int i : {0, 1})
    rim.Face(0, {i, i + 1, i + 4, i + 3}).Edge(i, i + 1, Circle(6, 8)).Edge(i + 3, i + 4, Circle(7, 8));
  // All four corners are one point in space. Two circles have radius 3 and two have radius 13, and
  // each of them is whole: 2 * (6 + 26) * pi = 64 * pi.
  Shell torus({{13, 0, 0}, {13, 0, 0}, {13, 0, 0}, {13, 0, 0}, {10, 0, 0}, {0, -1, 0}, {0, 0, 0}, {0, 0, 1}});
  torus.Face(0, {0, 1, 2, 3}).Edge(0, 1, Circle(4, 5)).Edge(1, 2, Circle(6, 7));
  torus.Edge(3, 2, Circle(4, 5)).Edge(0, 3, Circle(6, 7));
  return {
      {"disc", Shell(disc).Edge(1, 2, Circle(foot, z)), 20 * pi},
      {"disc whose arc has no plane", Shell(disc).Edge(1, 2, U1({2, 0x08, foot})), 20 * pi},
      {"tube with a wall too narrow to see", tube, 40 * pi + 15},
      {"the same with its ends closed", prism, 40 * pi + 15},
      {"plate that ends in an eye", hinge, 12 * pi + 70},
      {"sheet that is rolled up, with a wall too narrow to see beside its seam", rim, 40 * pi + 15},
      {"wire with a loop", Shell(ends).Edge(0, 1).Edge(1, 2, Circle(4, 5)).Edge(2, 3), 10 + 6 * pi},
      {"wire that goes on along its loop",
       Shell({{10, 0, 0}, {10, 0, 0}, {0, 10, 0}, {0, 0, 0}, {0, 0, 1}})
           .Edge(0, 1, Circle(3, 4))
           .Edge(1, 2, Circle(3, 4)),
       25 * pi},
      {"wire that is a circle", Shell(ends).Edge(1, 2, Circle(4, 5)), 6 * pi},
      {"the same with ends a hair apart",
       Shell({{5, 0, 0}, {5, 5e-7, 0}, {}, {0, 0, 1}}).Edge(0, 1, Circle(2, 3)), 10 * pi},
      {"the same with the plane that they tell",
       Shell({{5, 0, 0}, {5, 5e-7, 0}, {}}).Edge(0, 1, U1({2, 0x08, 2})), 10 * pi},
      {"ring that is slit",
       Shell(seam).Face(flat, {0, 1, 2, 3}).Edge(0, 1, Circle(4, 5)).Edge(3, 2, Circle(4, 5)), 40 * pi + 12},
      {"torus that is slit both ways", torus, 64 * pi},
  };
}

// Something of everything.
Bytes Assembly() {
  // Carries attributes on the shell, on an edge and on a vertex, so that each kind of owner is
  // read.
  Shell cube = Cube(flat);
  cube.attributes = {Attr(2, "S+Mass", U4(1) + Raw(2.5))};
  cube.Edge(1, 0, Counted({Ints("E*Colour", {7})}), hasAttributes).Vertex(7, Ints("V+Mark", {8}));
  // A shell of single points without edges. They are listed in the order 2, 0, 1, which must also
  // be the order of their IDs.
  Shell lone({{1, 2, 3}, {4, 5, 6}, {7, 8, 9}});
  lone.Vertex(2).Vertex(0).Vertex(1);
  // A body with the key 5, no shells and a note that gives its group the ID 77.
  const Bytes empty = U1({1}) + U4(5) + U4(0) + Counted({Ids({77})});
  // The second top refers to two bodies of the first by their keys, 5 and -1. So their groups must
  // end up with two parents, and in the order in which each top lists them.
  return File({Top(10, {Body(-1, 11, {cube.Section(1), SharedCurves().Section(2)}), empty}),
               Top(20, {KnownBody(5), Body(2, 21, {Cylinder().Section(3), lone.Section(4)}), KnownBody(-1)})},
              3, {Ints("M*Version", {4})});
}

TEST_F(Reading, ACubeOfEachLevelAndWidth) {
  for (const int fileLevel : {1, 2, 3}) {
    Shell cube = Cube();
    cube.floatWidth = fileLevel == 2 ? 8 : 4;
    // Bytes behind the end of the model must not disturb the read.
    const kxModel* const model = Read(FileOf(cube, fileLevel) + "ignored");
    ASSERT_TRUE(model);
    EXPECT_EQ(level, fileLevel);
    EXPECT_EQ(model->MdlTol(), 1e-4);
    EXPECT_EQ(Counts(model->TopShl()), (std::array{6, 12, 8}));
    const kxFace* const top = model->FindFc(1001);
    // A file of level 1 gives the face no tag, so it stays 0.
    EXPECT_EQ(top->GetTag(), fileLevel > 1 ? 2 : 0);
    EXPECT_EQ(top->FcSf()->SfType(), kxSfIsComposite);
    EXPECT_TRUE(Near(Normal(top->FcSf()), {0, 0, 1}));
    EXPECT_EQ(kx_World->CurMdl(), kx_World->FindMdl(1));
  }
}

TEST_F(Reading, GroupsShellsTagsAndAttributes) {
  const kxModel* const model = Read(Assembly());
  ASSERT_TRUE(model);
  kxGroup *const shared = model->FindGrp(11), *const empty = model->FindGrp(77);
  EXPECT_TRUE(std::ranges::equal(model->FindGrp(10)->AllChGrp(), std::array{shared, empty}));
  // The group that is new here stands between two known ones: the order of the file counts, not
  // the order in which the groups were made.
  EXPECT_TRUE(
      std::ranges::equal(model->FindGrp(20)->AllChGrp(), std::array{empty, model->FindGrp(21), shared}));
  EXPECT_FALSE(empty->HasShl(nullptr));
  EXPECT_EQ(shared->PrGrpNum(), 2);
  EXPECT_TRUE(std::ranges::equal(shared->AllShl(), std::array{model->FindShl(1), model->FindShl(2)}));

  EXPECT_EQ(ValueOf<int>(model, "M*Version"), 4);
  EXPECT_EQ(ValueOf<double>(model->FindShl(1), "S+Mass"), 2.5);
  EXPECT_EQ(ValueOf<int>(model->FindEd(1003), "E*Colour"), 7);
  EXPECT_EQ(ValueOf<int>(model->FindVx(1006), "V+Mark"), 8);
  EXPECT_TRUE(model->FindFc(1000)->FcSf()->TstAuto());
  EXPECT_EQ(model->FindShl(2)->GetTag(), 72);
  EXPECT_EQ(model->FindEd(2001)->GetTag(), 2);

  // Three separate points share the one face of their shell.
  EXPECT_EQ(Counts(model->FindShl(4)), (std::array{1, 0, 3}));
  for (int i = 0; i < 3; ++i) EXPECT_EQ(model->FindVx(4000 + i)->GetTag(), i + 1);
  EXPECT_TRUE(Near(Position(model->FindVx(4000)), {7, 8, 9}));
}

TEST_F(Reading, TheRecordDecidesTheClassOfAnAttribute) {
  // Makes the name known as one of integers, so that the next file brings it back with another
  // class.
  Read(File({}, 3, {Ints("M+Size", {1})}));
  const kxModel* const model =
      Read(File({}, 3,
                {Attr(2, "M+Size", U4(1) + Raw(0.5)), Attr(6, "M+Alien", U4(1) + "abcd"),
                 Attr(1, "M+Short", U4(2) + U4(1)), Attr(3, "M#SixteenLetters", "")}));
  EXPECT_EQ(ValueOf<double>(model, "M+Size"), 0.5);
  EXPECT_EQ(model->GetAttr("M+Alien")->AtClass(), kxAtUndefined);
  // The record announces two values but has room for one, so the attribute is kept without any.
  EXPECT_EQ(model->GetAttr("M+Short")->AtSize(), 0);
  EXPECT_EQ(model->GetAttr("M#SixteenLetters")->AtClass(), kxAtVectors);
}

TEST_F(Reading, ThousandsOfNamesComeAndGo) {
  std::vector<Bytes> attributes;
  // The names alternate between two kinds, which State counts separately. Odd numbers get the
  // star, so 12345 is found as M*12345.
  for (int i = 0; i < 20000; ++i) attributes.push_back(Ints((i % 2 ? "M*" : "M+") + std::to_string(i), {i}));
  const Bytes file = File({}, 3, attributes);
  const auto before = State();
  // With the last byte gone the read fails as late as it can, after thousands of names have been
  // met, and all of them have to be taken back.
  EXPECT_FALSE(Read(file.substr(0, file.size() - 1)));
  EXPECT_EQ(State(), before);
  EXPECT_EQ(ValueOf<int>(Read(file), "M*12345"), 12345);
}

TEST_F(Reading, CurvesOfEachKind) {
  for (const auto& [wire, middle] : Curves()) {
    const kxCurve* const curve = Read(wire)->TopCv();
    EXPECT_TRUE(Near(curve->StrPnt(), wire.points[0]));
    EXPECT_TRUE(Near(At(curve, 0.5), middle)) << testing::PrintToString(wire.edges[0]);
  }
}

TEST_F(Reading, ARoundedCentreIsMovedBetweenTheEnds) {
  // The stored centre is 9.9999 from one end and 10.0001 from the other, so no circle about it
  // passes through both. The nearest point at equal distance from the ends is the origin, and
  // there the centre is expected.
  const kxCurve* const arc =
      Read(Shell({{10, 0, 0}, {0, 10, 0}, {1e-4, -1e-4, 0}}).Edge(0, 1, U1({2, 8, 2})))->TopCv();
  kxVector exact[6];
  int size;
  ASSERT_TRUE(arc->IsCano(exact, &size, 1));
  EXPECT_TRUE(Near(exact[1], {0, 0, 0}, 1e-12));
}

TEST_F(Reading, ACurveKeepsItsDirectionBetweenFaces) {
  for (const bool backwards : {false, true}) {
    Shell sheet = Square();
    const int out = sheet.Add({0, -24, 0}), none = sheet.Add({});
    // The record runs from 0 to 1 or from 1 to 0, and the tangent (0, -24, 0) belongs to its
    // start. The edge of the face runs from 0 to 1 both times, so for the backward record this
    // tangent is found at the end, with its sign turned.
    sheet.Face(flat, {0, 1, 2, 3}).Edge(backwards, !backwards, U1({3, out, none}));
    const kxCurve* const curve = Read(sheet)->ShlMdl()->FindEd(1000)->EdCv();
    EXPECT_TRUE(Near(backwards ? -curve->EndVec() : curve->StrVec(), {0, -24, 0}));
  }
}

// In either order of the two, with or without their source named, and parted from it by rounding.
TEST_F(Reading, TemporaryVerticesLeaveAClosedEdge) {
  for (int variant = 0; variant < 16; ++variant) {
    // Bit 0 chooses which of the two vertices goes first, bit 1 leaves their source unnamed, bit 2
    // turns the axis, and bit 3 parts the second one from its source by 1e-5. The last has no
    // effect where no source is named.
    const int first = 1 + (variant & 1), source = variant & 2 ? -1 : 0, sense = variant & 4 ? -1 : 1;
    const kxVector on(100, 0, 0), twin = on + kxVector(variant & 8 && source == 0 ? 1e-5 : 0, 0, 0);
    Shell ring({on, on, twin, {0, 0, 0}, kxVector(0, 0, sense)});
    ring.Edge(0, 1, Counted({Ints("E*Colour", {7})}), hasAttributes).Edge(1, 2, Circle(3, 4)).Edge(2, 0);
    const kxShell* const shell = Read(ring.Twin(first, source).Twin(3 - first, source));
    SCOPED_TRACE(variant);
    // Three edges become one that starts and ends at vertex 0, with a face on either side.
    ASSERT_EQ(Counts(shell), (std::array{2, 1, 1}));
    EXPECT_TRUE(Near(At(shell->TopCv(), 0.25), kxVector(0, 100 * sense, 0), 1e-9));
    // The edge that stays is the second one, which has the circle. It takes over the attribute of
    // the first, which vanishes.
    EXPECT_EQ(shell->TopEd()->GetTag(), 2);
    EXPECT_EQ(ValueOf<int>(shell->TopEd(), "E*Colour"), 7);
  }
}

TEST_F(Reading, ACylinderIsClosedAtItsSeam) {
  const kxShell* const shell = Read(Cylinder());
  EXPECT_EQ(Counts(shell), (std::array{3, 3, 2}));
  EXPECT_TRUE(Near(At(shell->TopSf(), 1, 0), {10, 0, 0}, 1e-12));
  // Both complaints about faces that can't be used contain this word, so its absence means that no
  // face was reported.
  EXPECT_FALSE(Traced("pas"));
}

TEST_F(Reading, ACircleWhoseEndsMeetIsWholeOrWithoutExtent) {
  for (const auto& [name, shell, length] : RoundShells()) {
    double sum = 0;
    // The sum over all edges shows both mistakes: a whole circle read as a point makes it too
    // small, and an arc without extent read as a circle too large.
    kxRing::ForEach(Read(shell)->TopEd(), [&](const kxEdge* edge) { sum += edge->EdCv()->Length(0, 1); });
    EXPECT_NEAR(sum, length, 1e-3) << name;
  }
}

// Two lines, and between them a circle that older programs have stored by its centre and twice the same
// point.
TEST_F(Reading, ACircleWithoutPlaneLeavesALineAndALineInTheLog) {
  const ScratchFolder folder;
  kxLogSetPath((folder / "why.log").c_str());
  Shell path({{-5, 0, 0}, {0, 0, 0}, {0, 0, 0}, {5, 0, 0}, {0, 3, 0}});
  path.Edge(0, 1).Edge(1, 2, U1({2, 0x18, 4})).Edge(2, 3);
  // The circle keeps its edge and both its vertices even though it becomes a line between two
  // equal points.
  EXPECT_EQ(Counts(Read(path)), (std::array{1, 3, 4}));
  kxLogSetPath("");
  EXPECT_EQ(BytesOf(folder / "why.log"),
            "The circle at (0, 0, 0) is a line now: the file doesn't tell its plane.\n");
}

TEST_F(Reading, SurfacesOfEachKind) {
  for (const SurfaceCase& test : Surfaces()) {
    SCOPED_TRACE(testing::PrintToString(test.record));
    const kxSurface* const surface = Read(Carrier(test.record))->TopSf();
    EXPECT_TRUE(Near(At(surface, 0, 0), test.origin, 1e-9));  // a pole lies on the axis
    EXPECT_TRUE(Near(At(surface, 1, 0.5), test.middle));
    EXPECT_TRUE(Near(Normal(Read(Carrier(test.record, reversed))->TopSf()), -Normal(surface)));
    kxVector exact[12];
    int size;
    // Of the records here just the types 3 to 6, those with a frame, must be known as exact
    // shapes; the plane and the freeform ones must not.
    EXPECT_EQ(surface->IsCano(exact, &size, 1), test.record[0] >= 3 && test.record[0] <= 6);
  }
}

TEST_F(Reading, AReferencedCurveEndsOnItsVertices) {
  const kxCurve* const copy = Read(SharedCurves())->TopCv();
  // The master has its middle at (2, 1, 0): a quarter of each end and half of (2, 2, 0). Mirrored
  // in x and lifted by 5, that is (-2, 1, 5).
  EXPECT_TRUE(Near(At(copy, 0.5), {-2, 1, 5}, 1e-3));
  EXPECT_TRUE(Near(copy->StrPnt(), {-3, 0, 5.0002}, 1e-6));
}

TEST_F(Reading, SurfacesAreReferencedFromLaterBodies) {
  for (const SurfaceCase& test : Surfaces()) {
    // Older files say beside a reference, too, which side is up.
    const auto copy = [](int mode) {
      return Carrier(U1({1}) + U4(9) + U1({mode}) + F4({0, 0, 50}), mode == 0x02 ? reversed : 0);
    };
    // The master has the ID 9 and lies in the first body. The three references come from another
    // body, so the reader has to remember surfaces beyond the body in which it met them.
    const kxModel* const model = Read(
        File({Top(1, {Body(1, 2, {Carrier(test.record + U4(9), hasId).Section(1)}),
                      Body(2, 3, {copy(0x20).Section(2), copy(0x02).Section(3), copy(0x04).Section(4)})})}));
    // Takes the shift of 50 off the copies, so that they can be compared with the master directly.
    const auto at = [&](int shell, double u, double v) {
      return At(model->FindShl(shell)->TopSf(), u, v) - kxVector(0, 0, shell > 1 ? 50 : 0);
    };
    const kxVector point = at(1, 0.25, 0.5);
    SCOPED_TRACE(testing::PrintToString(test.record));
    // The first copy is mirrored in y. The second has u running backwards, so 0.75 there is 0.25
    // on the master. The third has u and v exchanged.
    EXPECT_TRUE(Near(at(2, 0.25, 0.5), {point.X(), -point.Y(), point.Z()}, 1e-9));
    EXPECT_TRUE(Near(at(3, 0.75, 0.5), point, 1e-9));
    // Running u backwards alone would turn the normal over. Together with the reversed flag the
    // face must have the same side up as the master.
    EXPECT_TRUE(Near(Normal(model->FindShl(3)->TopSf()), Normal(model->FindShl(1)->TopSf()), 1e-9));
    EXPECT_TRUE(Near(at(4, 0.5, 0.25), point, 1e-9));
  }
}

TEST_F(Reading, InfiniteAndBareFaces) {
  EXPECT_TRUE(Read(Square().Face(storedPlane | infinite, {0, 1, 2, 3}))->TopSf()->IsInfi());
  const kxShell* const sheet = Read(Square().Face(flat, {0, 1, 2, 3}).Face(bare, {3, 2, 1, 0}));
  EXPECT_TRUE(sheet->TopFc()->FcSf() && !sheet->EndFc()->FcSf());

  Shell parts;  // of which a bare face holds two
  // The points lie on a parabola, so no three of them are in line and each triangle has an area.
  for (int i = 0; i < 9; ++i) parts.Add({1.0 * i, 1.0 * i * i, 0});
  parts.Face(flat, {0, 1, 2}).Face(flat, {3, 4, 5}).Face(flat, {6, 7, 8});
  // Three triangles, one bare face for the first, and two for the last record: its loops belong to
  // parts that don't touch, so they can't stay one face.
  EXPECT_EQ(kxRing::Count(Read(parts.Face(bare, {2, 1, 0}).Face(bare, {5, 4, 3, -1, 8, 7, 6}))->TopFc()), 5);
}

// The two openings of a tube were one face when it was written.
TEST_F(Reading, FacesWithoutSurfaceMayBeMoreThanWereNoted) {
  Shell tube(Cube().points);
  tube.Face(flat, {0, 1, 5, 4}).Face(flat, {2, 6, 7, 3}).Face(flat, {0, 4, 6, 2}).Face(flat, {1, 3, 7, 5});
  Bytes section = tube.Section(1);
  // The note of IDs now has room for five faces, while the four walls and the two openings make
  // six.
  section.replace(section.find(U4(1004)), 4, U4(1005));
  const kxModel* const model = Read(File({Top(1, {Body(1, 2, {section, Cube().Section(2)})})}));
  std::vector<int> ids;
  for (const kxFace* face = model->FindShl(1)->TopFc(); face; face = face->NextFc())
    ids.push_back(face->ElID());
  // The fifth face takes the last noted ID. The sixth gets the next one that is free behind the
  // second shell, whose faces have 2000 to 2005.
  EXPECT_EQ(ids, (std::vector{1000, 1001, 1002, 1003, 1004, 2006}));
}

// A square of side 10 with one corner lifted by the warp, and a square hole in its middle. The
// hole stays at height 0, so the points lie in one plane only if the warp is 0.
Shell WarpedWithHole(int flags, double warp) {
  Shell sheet(
      {{0, 0, 0}, {10, 0, 0}, {10, 10, warp}, {0, 10, 0}, {4, 4, 0}, {4, 6, 0}, {6, 6, 0}, {6, 4, 0}});
  return sheet.Face(flags, {0, 1, 2, 3, -1, 4, 5, 6, 7});
}

TEST_F(Reading, ANearlyFlatFaceIsFlattened) {
  const kxShell* const shell = Read(WarpedWithHole(flat, 0.008));
  EXPECT_EQ(shell->TopSf()->SfType(), kxSfIsPlane);
  EXPECT_TRUE(Near(Position(shell->ShlMdl()->FindVx(1002)), {10, 10, 0.008}, 0.01));
  EXPECT_FALSE(Traced("pas"));
}

TEST_F(Reading, ASmallFaceIsFlattenedByLess) {
  // In metres the second warp is 0.003. That is less than the 0.008 which a sheet of side 10 has
  // flattened, but here it is three tenths of the side, so the corner must keep its height.
  for (const auto& [warp, isFlattened] : {std::pair(0.008, true), {3.0, false}}) {
    Shell sheet = WarpedWithHole(flat, warp);
    for (kxVector& point : sheet.points) point *= 1e-3;  // in metres
    const kxVector corner = Position(Read(sheet)->ShlMdl()->FindVx(1002));
    EXPECT_NEAR(corner.Z(), isFlattened ? 0 : 1e-3 * warp, 1e-5);
  }
}

TEST_F(Reading, FlatteningTakesCurvesAndClosedEdgesAlong) {
  const kxVector on(7, 5, 0.004);
  Shell sheet({{0, 0, 0},
               {10, 0, 0},
               {10, 10, 0},
               {0, 10, 0},
               on,
               on,
               on,
               {5, 5, 0.004},
               {0, 0, -1},
               {10, -5, 0.02}});
  // The hole is a circle stored with two extra vertices that go back into vertex 4. One outer side
  // is a cubic whose first tangent leaves the plane by 0.02, so it isn't enough to move the
  // points.
  sheet.Face(flat, {0, 1, 2, 3, -1, 4, 5, 6}).Edge(5, 6, Circle(7, 8)).Edge(0, 1, U1({3, 9, 1}));
  const kxShell* const shell = Read(sheet.Twin(5, 4).Twin(6, 4));
  EXPECT_EQ(shell->TopSf()->SfType(), kxSfIsPlane);
  const kxCurve* const circle = shell->ShlMdl()->FindEd(1004)->EdCv();
  EXPECT_TRUE(Near(At(circle, 0.5), {3, 5, 0.002}, 0.003));
  // The circle must still be an exact one after it was moved into the plane.
  EXPECT_TRUE(circle->IsCano(nullptr, nullptr, kxTrue));
  EXPECT_FALSE(Traced("pas"));
}

TEST_F(Reading, AFaceBeyondRepairIsReportedAndLeftAlone) {
  for (const auto& [flags, report] : {std::pair(flat, "le plan n'est pas tessele\n"),
                                      {0, "\nAttention, une face ne passe pas. Tag = 1\n"}}) {
    const Shell sheet = WarpedWithHole(flags, 0.5);
    const kxModel* const model = Read(sheet)->ShlMdl();
    EXPECT_TRUE(Traced(report));
    // The tolerance is 0: a repair that is given up must not have shifted a point by even the
    // smallest amount.
    for (int i = 0; i < 8; ++i) EXPECT_TRUE(Near(Position(model->FindVx(1000 + i)), sheet.points[i], 0));
  }
}

// A warped square whose first side is two pieces with a kink between them. So is the last one, but that kink
// is no more than rounding.
Shell Kinked(double kink, bool isStraight) {
  Shell sheet({{0, 0, 0}, {5, 0, 0}, {10, -5 * kink, 0}, {10, 10, 3}, {0, 10, 0}, {2e-4, 5, 0}});
  // Both tangents equal the chord from point 1 to point 2. The curve thus has the shape of a
  // straight line, but it is stored as a curve and has a start tangent that can be changed.
  const int tangent = sheet.Add({5, -5 * kink, 0});
  return sheet.Face(0, {0, 1, 2, 3, 4, 5}).Edge(1, 2, isStraight ? "" : U1({3, tangent, tangent}));
}

TEST_F(Reading, OnlyASlightKinkBeforeACurveIsSmoothed) {
  // The first side runs along x and the next piece leaves it with the slope kink. 0.009 is
  // smoothed and 0.02 is a real corner. A straight piece is left alone even at 0.009, as its
  // direction is fixed by its ends.
  for (const auto& [kink, isStraight, isMended] :
       {std::tuple(0.009, false, true), {0.02, false, false}, {0.009, true, false}}) {
    const kxShell* const shell = Read(Kinked(kink, isStraight));
    // The repair works on the current model, so the one just read is made current first.
    kx_World->MdlOp()->ChgMdl(shell->ShlMdl());
    EXPECT_EQ(kxPrwRepair::SmoothCorner(shell->TopFc()), isMended);
    EXPECT_NEAR(shell->ShlMdl()->FindEd(1001)->EdCv()->StrVec().Y(), isMended ? 0 : -5 * kink, 1e-7);
  }
}

TEST_F(Reading, RefusesDamageAndLeavesTheWorldAsItWas) {
  // A cylinder that turns by the given angle, the only thing that varies between the three cases
  // that use it.
  const auto revolution = [](double angle) { return FileOf(Carrier(U1({4, 0, 0, 1, 4}) + F4({angle}))); };
  // Three points that coincide and one apart, so that a twin is refused for the way it is used and
  // not for its place.
  const Shell twins({{1, 0, 0}, {1, 0, 0}, {1, 0, 0}, {5, 0, 0}});
  const Bytes cube = Cube().Section();
  const std::pair<const char*, Bytes> cases[] = {
      {"a point outside the table", FileOf(Square().Face(flat, {0, 1, 9}))},
      {"a loop of two", FileOf(Square().Face(flat, {0, 1}))},
      {"an empty hole", FileOf(Square().Face(flat, {0, 1, 2, -1}))},
      {"a side used twice", FileOf(Square().Face(flat, {0, 1, 2}).Face(flat, {0, 1, 3}))},
      {"an edge that isn't there", FileOf(Square().Face(flat, {0, 1, 2, 3}).Edge(0, 2))},
      {"a vertex that isn't there", FileOf(Square().Face(flat, {0, 1, 2}).Vertex(3))},
      {"an empty shell", FileOf(Square())},
      {"a bare face with a surface", FileOf(Carrier(U1({2, 0, 1, 3}), bare))},
      {"an infinite cylinder", FileOf(Carrier(U1({4, 0, 0, 1, 4}) + F4({1}), infinite))},
      {"many turns", revolution(1e8)},
      {"a negative turn", revolution(-1)},
      {"no number", revolution(std::nan(""))},
      {"a centre on an end", FileOf(Square().Edge(0, 1, Circle(0, 3)))},
      {"a ninth reflection", FileOf(SharedCurves(0x80))},
      {"a reference to nothing", FileOf(Carrier(U1({1}) + U4(9) + U1({0}) + F4({0, 0, 0})))},
      {"a twin removed twice", FileOf(Shell(twins).Edge(0, 1).Edge(1, 3).Twin(1, 0).Twin(1, 0))},
      {"a twin of a twin", FileOf(Shell(twins).Edge(0, 1).Edge(1, 2).Edge(2, 3).Twin(1, 0).Twin(2, 1))},
      {"a twin at the end", FileOf(Shell(twins).Edge(0, 1).Twin(1, 0))},
      {"a body twice", File({Top(1, {Body(1, 2, {cube}), Body(1, 3, {Cube().Section(2)})})})},
      {"an unknown body", File({Top(1, {KnownBody(1)})}, 3, {Ints("M*New", {1}), Ints("M+New", {1})})},
  };
  // The first pass finds no model made by the test, the second has one with a history. A failed
  // read must give back the current model and its tolerances in both cases.
  for (const bool withCurrent : {false, true}) {
    if (withCurrent) NewModel(kxMdlHistory);
    const auto before = State();
    for (const auto& test : cases) {
      EXPECT_EQ(Raised([&] { Read(test.second); }), "Assert") << test.first;
      // The file with the unknown body also brings two new attribute names, one of each kind.
      // State shows if either of them stays registered.
      EXPECT_EQ(State(), before) << test.first;
      EXPECT_EQ(level, 0u);
    }
  }
}

// Programs have left an edited shell the note of its former IDs, or given a new one the ID of another.
TEST_F(Reading, WhereNotesOfIDsDoNotFitAllIsNumberedAnew) {
  Shell cube = Cube(flat);
  cube.Edge(1, 0, Counted({Ints("E*Colour", {7})}), hasAttributes);
  const Bytes first = cube.Section(1), second = Cube().Section(2);
  Bytes grown = first;
  // The noted range of edge IDs now ends one too early: it holds 11, while the cube has 12 edges.
  grown.replace(grown.find(U4(1012)), 4, U4(1011));
  const std::pair<const char*, Bytes> cases[] = {
      {"a shell that had an edge less", File({Top(1, {Body(1, 2, {grown, second})})})},
      {"two shells with the same IDs", File({Top(1, {Body(1, 2, {first, Cube().Section(1)})})})},
      {"two groups with the same ID", File({Top(1, {Body(1, 1, {first, second})})})},
      {"a body without a note", File({Top(1, {U1({1}) + U4(1) + Counted({first, second}) + U4(0)})})},
  };
  for (const auto& [name, file] : cases) {
    SCOPED_TRACE(name);
    const kxModel* const model = Read(file);
    ASSERT_TRUE(model);
    EXPECT_EQ(model->IsValid(), kxStatOk);
    for (const int id : {1, 2}) {
      ASSERT_TRUE(model->FindShl(id));
      // Only the IDs are given anew, the tags stay as they were stored. In the second case both
      // shells were written as the first one, so both have 71.
      EXPECT_EQ(model->FindShl(id)->GetTag(), id == 2 && file != cases[1].second ? 72 : 71);
      // Faces are numbered through the shells: the first has 1 to 6 and the second 7 to 12, while
      // the tags start at 1 in each.
      for (int face = 1; face <= 6; ++face) EXPECT_EQ(model->FindFc(6 * (id - 1) + face)->GetTag(), face);
    }
    int coloured = 0;
    // Exactly one of the 24 edges has the attribute, whatever number it got. For the others
    // ValueOf gives -1.
    for (int id = 1; id <= 24; ++id) coloured += ValueOf<int>(model->FindEd(id), "E*Colour") == 7;
    EXPECT_EQ(coloured, 1);
  }
  const auto before = State();
  // Numbering anew needs memory as well, so each allocation on this path is made to fail in turn.
  FailEachAllocation([&] { ASSERT_TRUE(Read(cases[0].second)); }, [&] { EXPECT_EQ(State(), before); });
}

TEST_F(Reading, AFileThatIsCutOffGivesNoModel) {
  const Bytes file = Assembly();
  const auto before = State();
  for (std::size_t size = 0; size < file.size(); ++size) {
    // The header takes 12 bytes. Anything shorter raises an error about the version, while a cut
    // behind it gives null without raising.
    EXPECT_EQ(Raised([&] { EXPECT_FALSE(Read(file.substr(0, size))); }), size < 12 ? "InvVersion" : "")
        << size;
    ASSERT_EQ(State(), before) << size;
  }
}

TEST_F(Reading, AFailureLeavesAHostsClassNoElementThatIsGone) {
  for (const char* name : {"E*Colour", "M*Version"}) kx_World->RegAttr(new Carried(name));
  Carried::carriers.clear();
  const Bytes file = Assembly();
  EXPECT_FALSE(Read(file.substr(0, file.size() - 1)));
  const kxModel* const model = Read(file);
  // Had the failed read left an element behind, it would be a third entry here. The set keeps
  // duplicates, so an element that was noted twice would show too.
  EXPECT_EQ(Carried::carriers, (std::multiset<const kxElem*>{model, model->FindEd(1003)}));
}

TEST_F(Reading, LosesNothingWhenMemoryRunsOut) {
  const Bytes file = Assembly();
  NewModel(kxMdlPlain);
  const auto before = State();
  // The count guards the test itself: were the failures not to reach into the read, it would be
  // small.
  EXPECT_GT(FailEachAllocation([&] { ASSERT_TRUE(Read(file)); }, [&] { EXPECT_EQ(State(), before); }), 100);
}

// --gtest_random_seed=N --gtest_shuffle tries other damage.
TEST_F(Reading, AnyBytesGiveAValidModelOrNone) {
  std::vector<Bytes> files = {Assembly(), FileOf(Cylinder()), FileOf(WarpedWithHole(flat, 0.008)),
                              FileOf(Kinked(0.009, false)), FileOf(SharedCurves())};
  for (const auto& [wire, middle] : Curves()) files.push_back(FileOf(wire));
  for (const SurfaceCase& test : Surfaces()) files.push_back(FileOf(Carrier(test.record)));
  // Values at the edges of their types, of four bytes or one, for indices, counts, coordinates and
  // record types alike.
  const Bytes extremes[] = {U4(-1),     U4(0x7FFFFFFF), U4(0),     F4({3e38}), F4({1e9}),
                            F4({1e-7}), F4({-1}),       U1({255}), U1({254})};
  NIMPGXOutput::Redirect(nullptr);
  NewModel(kxMdlPlain);
  // The flag is 0 unless it is set, so a plain run does the same damage each time.
  std::mt19937 random(GTEST_FLAG_GET(random_seed));
  for (int round = 0; round < 20000; ++round) {
    Bytes file = files[random() % files.size()];
    for (int n = 1 + random() % 3; n > 0; --n) {
      // One piece of damage in three is an extreme value. The others are single bytes, about half
      // of them below 8, which are likely to be taken for another type or small index.
      const Bytes damage = random() % 3 == 0 ? extremes[random() % std::size(extremes)]
                                             : U1({static_cast<int>(random() % (random() % 2 ? 8 : 256))});
      // The header of 12 bytes stays whole, as damage there would end most rounds at once. Near
      // the end a value of four bytes may make the file longer by up to three.
      file.replace(12 + random() % (file.size() - 12), damage.size(), damage);
    }
    const auto before = State();
    kxModel* model = nullptr;
    // If the read raises, the assignment doesn't happen and the model stays null, so both ways to
    // fail are checked alike.
    Raised([&] { model = Read(file); });
    if (!model) {
      ASSERT_EQ(State(), before) << round;
      continue;
    }
    ASSERT_EQ(model->IsValid(), kxStatOk) << round;
    // A valid structure isn't enough: a curve with an infinite or undefined position would pass
    // IsValid. Surfaces that are found automatically are left out of the same check below.
    for (const kxCurve* curve = model->Top3Cv(); curve; curve = curve->MdlNext())
      ASSERT_TRUE(std::isfinite(At(curve, 0.3).Length())) << round;
    for (const kxSurface* surface = model->Top3Sf(); surface; surface = surface->MdlNext())
      ASSERT_TRUE(surface->TstAuto() || std::isfinite(At(surface, 0.3, 0.6).Length())) << round;
    // Models would otherwise pile up over the 20000 rounds.
    kx_World->MdlOp()->DelMdl(model, nullptr);
  }
}

TEST_F(Reading, TheBodyReaderLeavesAModelItsHistory) {
  kxModel* const model = NewModel(kxMdlHistory);
  const auto points = kxPrwNew<kxPrwShell>();
  points->Set(kxArray<kxVector>(Square().points.data(), 4, 0), nullptr);
  const auto face = kxPrwNew<kxPrwFace>();
  for (const int index : {0, 1, 2}) face->AddIdx(index);

  kxPrwBodyR reader;
  reader.AddFace(face.Elem());  // before Open
  // A face given before Open is ignored, and there is nothing to generate.
  EXPECT_FALSE(reader.Generate());
  reader.Open();
  // A face passed as an edge raises, yet the reader can still be used: the calls that follow
  // complete the same body.
  EXPECT_EQ(Raised([&] { reader.AddEdge(face.Elem()); }), "Assert");
  reader.AddShell(points.Elem());
  reader.AddFace(face.Elem());
  // The one triangle leaves its outer side open, and a second face closes it.
  EXPECT_EQ(Counts(reader.Generate()->TopShl()), (std::array{2, 3, 3}));
  EXPECT_TRUE(model->LcHst());

  reader.Open();
  // Without a shell there are no points to build on, so this raises. The history has to be there
  // again after this failure too.
  EXPECT_EQ(Raised([&] { reader.Generate(); }), "Assert");
  EXPECT_TRUE(model->LcHst());
}

TEST_F(Reading, TheLastTagHasNoSuccessor) {
  Bytes file = FileOf(Cube());
  // The tag becomes the largest int, so counting on from it must raise and not wrap round to a
  // negative number.
  file.replace(file.find(U4(71)), 4, U4(0x7FFFFFFF));
  kxVertex* const vertex = Read(file)->TopShl()->TopVx();
  EXPECT_EQ(Raised([&] { vertex->FollowElem(); }), "Overflow");
}

}  // namespace
