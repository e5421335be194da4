// What a host's store gets from the tessellator.
#include <map>
#include <memory>
#include <set>
#include <sstream>

#include "basic/kxBasic.h"
#include "foundation/kxLog.h"
#include "host/NIMKnlTessellator.h"
#include "host/NIMOKBModel.h"
#include "support/dump.h"
#include "support/failing_heap.h"
#include "support/mesh_check.h"
#include "support/raised.h"
#include "support/scratch_folder.h"
#include "support/solids.h"
#include "support/world.h"

namespace {

using namespace test;

// Keeps all that it gets. calls has a letter for each: Shell, Face, Plane, index and own Edge, vertex.
struct Store : NIMKnlTessStore {
  // An edge that comes on its own, not along a face, has 0 for both faces.
  struct Edge {
    int id, face, otherFace, canoCount;
    Points points;
  };

  static kxVector Point(const float* p) { return {p[0], p[1], p[2]}; }

  void BeginNewShell(int status) override { calls += 'S', statuses.push_back(status); }
  void StoreFace(int id, unsigned char, float* points, int floats, float* normals, int normalFloats,
                 int* triangles, int triangleCount, int*, int, int*, int*, int, int*, kxVector*,
                 int* canoCount) override {
    // The polygon below belongs to the test, so its memory must not run out when
    // FailEachAllocation makes the tessellator's do so.
    const CalmHeap calm;
    EXPECT_EQ(normalFloats, floats);
    kxPolygon mesh;
    for (int i = 0; i < floats; i += 3) mesh.AddPnt(Point(points + i)).AddNorm(Point(normals + i));
    for (int i = 0; i < 3 * triangleCount; ++i) {
      // The indices count floats, not points, so they must be multiples of 3: 6 means the third
      // point, number 2. The -1 after each third index ends a triangle in the polygon.
      EXPECT_TRUE(triangles[i] >= 0 && triangles[i] < floats && triangles[i] % 3 == 0);
      mesh.AddIdx(triangles[i] / 3);
      if (i % 3 == 2) mesh.AddIdx(-1);
    }
    // Taken before the mesh is added, so it is the index of this face's first point.
    lastFace = soup.points.size();
    soup.Add(mesh);
    calls += 'F', faces.push_back(id), faceCanoCounts.insert(*canoCount);
  }
  void StoreEdge(int id, unsigned char, int count, int face, int otherFace, int* offsets, kxVector*,
                 int* canoCount) override {
    calls += 'e', edges.push_back({id, face, otherFace, *canoCount, {}});
    // The offsets refer to the points of the face stored last, so such an edge has to follow its
    // face. With lastFace = 4 an offset of 6 means point 4 + 6 / 3 = 6 of the soup. An offset past
    // the end throws.
    for (int i = 0; i < count; ++i) edges.back().points.push_back(soup.points.at(lastFace + offsets[i] / 3));
  }
  void StoreEdge(int id, unsigned char, int count, float* points, kxVector*, int* canoCount) override {
    calls += 'E', edges.push_back({id, 0, 0, *canoCount, {}});
    // These points come as coordinates, three floats to a point, and need no face before them.
    for (int i = 0; i < count; ++i) edges.back().points.push_back(Point(points + 3 * i));
  }
  void StoreVertex(int id, float* point, unsigned char) override {
    calls += 'v', vertices[id] = Point(point);
  }
  void StoreInfinitePlan(NIMMathPointf& o, NIMMathDirection& a, NIMMathDirection& b, float size) override {
    calls += 'P';
    // The two directions span the plane, and their cross product is its normal.
    plane = {{o.x, o.y, o.z}, kxVector(a.x, a.y, a.z) % kxVector(b.x, b.y, b.z)};
    EXPECT_EQ(size, 15);
  }

  long Count(char call) const { return std::ranges::count(calls, call); }

  std::string calls;
  std::vector<int> statuses, faces;
  std::multiset<int> faceCanoCounts;
  std::vector<Edge> edges;
  std::map<int, kxVector> vertices;
  Points plane;  // origin and normal
  Soup soup;
  std::size_t lastFace = 0;  // where its points start
};

// The members are set up for one run after another on the same model, with all traces kept in one
// stream. Traced therefore counts over all runs of a test so far.
class Tessellator : public WorldTest {
 protected:
  Tessellator() {
    // Must come before SetModel, which takes the model that the object holds at that moment.
    // TellsWhatItLacks shows what happens the other way round.
    object.SetkxModel(model);
    tessellator.SetModel(&object);
    NIMPGXOutput::Redirect(&trace);
  }
  // The stream is a member and dies right after this body, so the output must be turned away from
  // it first.
  ~Tessellator() override { NIMPGXOutput::Redirect(nullptr); }

  void Run(NIMKnlTessStore* store) { tessellator.Run(store); }
  Store Run() {
    Store store;
    Run(&store);
    return store;
  }
  int Traced(const std::string& text) const {
    int count = 0;
    // Moves on by one character after a hit, so overlapping occurrences would count as well.
    for (std::size_t at = 0; (at = trace.str().find(text, at)) != std::string::npos; ++at) ++count;
    return count;
  }

  kxModel* const model = NewModel(kxMdlPlain);
  NIMOKBModelImp object;
  NIMKnlTessellator tessellator;
  const std::unique_ptr<NIMKnlTessSettings> settings{NIMCreateKnlTessSettings()};
  std::ostringstream trace;
};

TEST_F(Tessellator, GivesABoxWholeAndEachEdgeWithItsLaterFace) {
  Body({Box()});
  // It is begun as a shell, hence the two statuses, but adds no faces or vertices to the counts.
  Box({20, 0, 0});  // in no group
  const Store store = Run();
  EXPECT_EQ(store.statuses, std::vector({0, 0}));
  EXPECT_EQ(store.Count('F'), 6);
  EXPECT_EQ(store.Count('v'), 8);
  EXPECT_EQ(store.Count('E'), 0);
  // A cube of side 10: six faces of 100, two triangles each, and no open border.
  EXPECT_EQ(store.soup.Fault({.area = 600, .volume = 1000, .border = 0, .triangles = 12, .weld = 1e-5}), "");
  std::set<std::pair<int, int>> neighbours;
  for (const Store::Edge& edge : store.edges) {
    // An edge is given with the later of its two faces, when the other one is already known, so
    // otherFace is the smaller. The set below shows that none of the 12 pairs comes twice.
    EXPECT_TRUE(edge.id == 0 && edge.otherFace >= 1 && edge.otherFace < edge.face && edge.canoCount == 3);
    EXPECT_EQ((edge.points.front() - edge.points.back()).Length(), 10);
    EXPECT_TRUE(neighbours.insert({edge.face, edge.otherFace}).second);
  }
  EXPECT_EQ(neighbours.size(), 12u);
  EXPECT_EQ(Traced(" pour la face 0, IsCano = 1\n"), 6);
}

TEST_F(Tessellator, TheLogTellsWhyAFaceHasNoMesh) {
  const ScratchFolder folder;
  kxLogSetPath((folder / "why.log").c_str());
  // In the index lists -2 starts a hole and -1 ends a face. The first body has a triangle whose
  // hole lies beside it, the second a quadrilateral whose sides cross at (2, 2).
  Body({Polyhedron({{0, 0, 0}, {1, 0, 0}, {0, 1, 0}, {5, 5, 0}, {5, 6, 0}, {6, 5, 0}},
                   {0, 1, 2, -2, 3, 4, 5, -1, 2, 1, 0, -1, 5, 4, 3, -1}),
        Polyhedron({{0, 0, 0}, {4, 0, 0}, {1, 3, 0}, {3, 3, 0}}, {0, 1, 2, 3, -1, 3, 2, 1, 0, -1})});
  Run();
  const kxBound crossing = Through({{0, 0, 0}, {7, 1, 0}, {5, 8, 0}, {10, 4, 0}});
  // This mesh is made without a model, so the log can't name a face.
  EXPECT_NE(Raised([&] { TrimmedFace{Gridded(10, 9, 9)}.Add(crossing).Mesh(); }), "");
  kxLogSetPath("");
  const std::string log = BytesOf(folder / "why.log");
  EXPECT_NE(log.find("Face 1 of model 1: a hole lies across or outside its boundary.\n"), log.npos) << log;
  EXPECT_NE(log.find("Face 5 of model 1: its mesh folds, as where its boundary crosses itself"), log.npos)
      << log;
  EXPECT_NE(log.find("A surface without face: its boundary crosses itself.\n"), log.npos) << log;
}

TEST_F(Tessellator, GivesTrianglesWhateverTheTypeAndASeamTwice) {
  Body({Cylinder(10, 30)});
  // The number of points at the default tolerance of 0.2, which the finer one must exceed.
  const std::size_t coarse = Run().soup.points.size();
  EXPECT_EQ(settings->GetTolerance(), 0.2);
  settings->SetTolerance(0.01);
  tessellator.SetSettings(settings.get());
  for (const kxTriType type : {kxTriAny, kxTriTriangle, kxTriFan, kxTriStrip}) {
    settings->SetTriType(type);
    const Store store = Run();
    EXPECT_GT(store.soup.points.size(), coarse);
    // Radius 10 and height 30: the mantle has 600 pi and the two ends 200 pi together, and the
    // volume is 100 pi times 30. Fans and strips asked for still arrive as triangles.
    EXPECT_EQ(
        store.soup.Fault({.area = 800 * pi, .volume = 3000 * pi, .border = 0, .slack = 3e-3, .weld = 1e-5}),
        "");
    EXPECT_EQ(store.faceCanoCounts, std::multiset({6, 6, 9}));
    // Three edges give four calls: each rim once, and the seam twice because it has the mantle on
    // both sides.
    ASSERT_EQ(store.Count('e'), 4);
    for (const Store::Edge& edge : store.edges) {
      EXPECT_EQ(edge.canoCount, edge.face == edge.otherFace ? 3 : 6);
      // Holds for the rims and the seam alike, since the seam runs along the mantle.
      for (const kxVector& p : edge.points) EXPECT_NEAR(std::hypot(p.X(), p.Y()), 10, 1e-5);
    }
  }
}

TEST_F(Tessellator, GivesTheSeamOfAConeUpToItsTip) {
  const Profile profile = Profile::Cone(10, 30);
  kxPoint foot = PointAt(profile.start), tip = PointAt(profile.other);
  kxCurve rim = Exact(Arc(profile.start, {}, {0, 0, 1}, 2 * pi));
  kxHalf* const half = Euler()->Msss(kxSsAll, &foot, nullptr);
  kxShell* const cone = half->HfVx()->VxShl();
  // The rim starts and ends at the foot, so both ends are the same half. It divides the shell into
  // the base and the mantle.
  Euler()->Mef(half, half, &rim);
  kxHalf* const mantle = cone->TopEd()->LfHf();
  // Draws the seam from the foot to the tip, inside the mantle. The tip thus has this edge alone.
  Euler()->Mev(mantle, &tip, nullptr);
  for (kxFace* face = cone->TopFc(); face; face = face->NextFc())
    Euler()->Tsf(face, face == mantle->HfLp()->LpFc() ? Exact(profile.Turned()) : kxSurface());
  Body({cone});

  const Store store = Run();
  // A third of 100 pi times 30. The slack is wide, as this runs at the default tolerance.
  EXPECT_EQ(store.soup.Fault({.volume = 1000 * pi, .border = 0, .slack = 0.05, .weld = 1e-5}), "");
  ASSERT_EQ(store.Count('e'), 3);
  for (const Store::Edge& edge : store.edges) {
    // Leaves the rim aside, which lies between two faces. Both passes of the seam must run from
    // the foot to the tip.
    if (edge.face != edge.otherFace) continue;
    EXPECT_TRUE(edge.points.front().IsSame(profile.start, 1e-5));
    EXPECT_TRUE(edge.points.back().IsSame(profile.other, 1e-5));
  }
}

TEST_F(Tessellator, KeepsTheEdgesOfAFoilOnTheirSide) {
  // Less than the 1e-5 at which other tests here weld points together. If top and bottom were
  // taken for one, the four short edges would shrink to nothing.
  constexpr double thickness = 8e-6;
  Body({Box({}, {1, 1, thickness})});
  const Store store = Run();
  EXPECT_EQ(store.Count('e'), 12);
  for (const Store::Edge& edge : store.edges)
    EXPECT_GT((edge.points.front() - edge.points.back()).Length(), 0.9 * thickness);
}

TEST_F(Tessellator, TakesTheEdgesOfHolesAlong) {
  Points points = Rectangle(0, 0, 9, 9);
  // The hole runs against the outer boundary.
  for (const kxVector& p : Backwards(Rectangle(3, 3, 6, 6))) points.push_back(p);
  Body({Polyhedron(points, {0, 1, 2, 3, -2, 4, 5, 6, 7, -1})});
  const Store store = Run();
  EXPECT_EQ(store.calls, "SFeeeeeeeevvvvvvvv");
  EXPECT_EQ(store.statuses[0], kxShlSomeSf);
  // 81 for the square less 9 for the hole. The border is 36 around the outside and 12 around the
  // hole.
  EXPECT_EQ(store.soup.Fault({.area = 72, .border = 48}), "");
}

TEST_F(Tessellator, NamesElementsByTagOrByID) {
  kxShell* const wire = Wire({{0, 0, 0}, {1, 0, 0}}, {0, 1, -1});
  kxShell* const sheet = Polyhedron(Rectangle(0, 0, 1, 1), {0, 1, 2, 3, -1});
  Body({wire, sheet});
  kxFace* const face = sheet->TopSf()->SfFc();
  face->SetTag(71), wire->TopEd()->SetTag(72), wire->TopVx()->SetTag(73);
  // The wire's edge is the one without a face, which Store notes as face 0.
  const auto ownEdge = [](const Store& store) {
    return std::ranges::find(store.edges, 0, &Store::Edge::face)->id;
  };

  const Store byTag = Run();
  EXPECT_EQ(byTag.faces, std::vector({71}));
  EXPECT_EQ(ownEdge(byTag), 72);
  EXPECT_TRUE(byTag.vertices.at(73).IsSame(wire->TopVx()->VxPt()->PosPrm(), 0));
  EXPECT_EQ(Traced("!!! Vertex->GetTag() = 73 et NbFaceInShell = 0 et NbEdgeInShell 1\n"), 1);

  tessellator.SetFollowElemByElid();
  const Store byID = Run();  // one face to mesh, five edges
  EXPECT_EQ(byID.faces, std::vector({face->ElID()}));
  // By ID the elements share one range of numbers: edges are moved up by the one face, and
  // vertices by the face and the five edges, 1 + 5 = 6.
  EXPECT_EQ(ownEdge(byID), 1 + wire->TopEd()->ElID());
  EXPECT_TRUE(byID.vertices.at(6 + wire->TopVx()->ElID()).IsSame(wire->TopVx()->VxPt()->PosPrm(), 0));
}

// A warped face with a hole has no surface. The shells after it still show their wires and whole planes.
TEST_F(Tessellator, GoesOnAfterAFaceWithoutMeshAndGivesItsOutline) {
  // The corner at height 4 bends the quadrilateral out of its plane. The second face fills the
  // hole with a flat triangle, and that is the one face still meshed.
  kxShell* const bad =
      Polyhedron({{0, 0, 0}, {9, 0, 0}, {9, 9, 4}, {0, 9, 0}, {3, 3, 0}, {3, 6, 0}, {6, 3, 0}},
                 {0, 1, 2, 3, -2, 4, 5, 6, -1, 6, 5, 4, -1});
  kxShell* const plane = Polyhedron({{0, 0, 5}, {2, 0, 5}, {2, 3, 5}, {0, 3, 5}}, {0, 1, 2, 3, -1});
  plane->TopSf()->SetInfi();
  Body({bad, plane, Wire({{0, 0, 0}, {1, 0, 0}}, {0, 1, -1})});
  kx_World->Basic()->MrkShl(bad);
  const Store store = Run();
  EXPECT_EQ(store.Count('F'), 1);
  // Four outer edges and three around the hole, then the four of the plane and the one of the
  // wire.
  EXPECT_EQ(store.Count('E'), 7 + 4 + 1);
  // An infinite plane takes the place of a face mesh, so its four edges can't refer to mesh points
  // and come on their own.
  EXPECT_NE(store.calls.find("SPEEEEvvvv"), std::string::npos);
  EXPECT_TRUE(store.plane[0].Z() == 5 && store.plane[1].IsSame({0, 0, 1}, 1e-7));
  EXPECT_EQ(Traced(" PAS DE VISU POUR LA FACE.\n"), 1);
  EXPECT_EQ(Traced("PLAN INFINI.\n"), 1);
}

TEST_F(Tessellator, GivesAnEdgeOnItsOwnThatTheMeshMisses) {
  kxShell* const shell = Cylinder(10, 30);
  for (kxSurface* surface = shell->TopSf(); surface; surface = surface->MdlNext()) {
    if (!surface->TstAuto())
      Euler()->Xsf(surface->SfFc(), surface->Copy().Rotate({}, {0, 0, 1}, 1));  // off its seam
  }
  Body({shell});
  const Store store = Run();
  EXPECT_EQ(store.Count('F'), 3);
  EXPECT_EQ(Traced("is not exact"), 1);
  EXPECT_GE(Traced("problem\n"), 2);
  // The cylinder has three edges. Those that don't come along a face must come alone, so that none
  // is lost or given in both ways.
  EXPECT_EQ(store.Count('E'), 3 - store.Count('e'));
}

TEST_F(Tessellator, AsksTheHostsOwnSettingsForTheToleranceOnly) {
  // Its setters do nothing, so a negative tolerance is all the tessellator can get from it. With
  // that no face or edge is drawn, and the vertices still come.
  struct Negative : NIMKnlTessSettings {
    void SetTolerance(double) override {}
    double GetTolerance() override { return -1; }
    void SetTriType(kxTriType) override {}
  } negative;
  Body({Box()});
  tessellator.SetSettings(&negative);
  EXPECT_EQ(Run().calls, "Svvvvvvvv");
  EXPECT_EQ(Traced(" PAS DE VISU POUR L'EDGE.\n"), 12);
}

TEST_F(Tessellator, TellsWhatItLacks) {
  // A missing store is told of and raises nothing, and so is a missing model. A missing model
  // object raises an error.
  Run(nullptr);
  NIMOKBModelImp empty;
  tessellator.SetModel(&empty);
  empty.SetkxModel(model);  // too late
  EXPECT_EQ(Run().calls, "");
  EXPECT_EQ(trace.str(), " Pas de TessStore.\n Model NULL\n");
  EXPECT_EQ(Raised([&] { tessellator.SetModel(nullptr); }), "Assert");
}

TEST_F(Tessellator, LeavesNothingBehind) {
  // Throws out of the tessellator's own call, in the middle of a run, as a host might.
  struct Refusing : NIMKnlTessStore {
    void StoreEdge(int, unsigned char, int, int, int, int*, kxVector*, int*) override { throw 1; }
  } refusing;
  Body({Box(), Cylinder(2, 3)});
  // Makes another model the current one, so that the check can tell whether a run puts it back.
  kxModel* const current = NewModel(kxMdlHistory);
  const std::string before = Dump(model);
  const auto check = [&] {
    const CalmHeap calm;
    EXPECT_EQ(Dump(model), before);
    // No helper model may stay behind, and the tolerance must be what it was before the run.
    EXPECT_TRUE(kx_World->CurMdl() == current && kx_World->AllMdl().Size() == 2 && kx_Eps->EpsMdl() == 1e-6);
  };
  const Store first = Run();
  EXPECT_THROW(Run(&refusing), int);
  check();
  Store second;
  // second is assigned only when a run gets through, so it holds a complete result, which must
  // match the first to the last digit.
  FailEachAllocation([&] { second = Run(); }, check);
  EXPECT_EQ(second.calls, first.calls);
  EXPECT_TRUE(std::ranges::equal(first.soup.points, second.soup.points,
                                 [](auto& a, auto& b) { return a.IsSame(b, 0); }));
}

}  // namespace
