// Finds free-form curves and surfaces that repeat another one, moved and with the signs of axes flipped.
//
// Such a transform keeps the distances between the corners. So the candidates are sorted by a key made of
// these, and only those with nearly the same key are compared.
#include "euler/kxCopies.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <set>
#include <span>

#include "euler/kxEulerSteps.h"
#include "foundation/kxNear.h"

using namespace kxEulerSteps;

namespace {

constexpr double noKey = -1;     // of geometry that is never an instance
constexpr int settled = -1;      // in place of the index of a candidate that is in a class, or fits none
constexpr double keyWindow = 4;  // how many roundings the keys of a class may lie above its first

// The corners of a surface's parameter square: (0, 0), (1, 0), (0, 1), (1, 1).
std::array<kxVector, 4> Corners(const kxSurface& sf) {
  std::array<kxVector, 4> corners;
  for (int i = 0; i < 4; ++i) sf.PosDrv(i % 2, i / 2, &corners[i]);
  return corners;
}
std::array<kxVector, 2> Corners(const kxCurve& cv) { return {cv.StrPnt(), cv.EndPnt()}; }

kxVector Flipped(const kxVector& p, const kxVector& signs) {
  return {signs.X() * p.X(), signs.Y() * p.Y(), signs.Z() * p.Z()};
}

// For each orientation, the corners of the master that land on those of the instance.
constexpr std::array<int, 2> curveMaps[] = {{0, 1}, {1, 0}};
constexpr std::array<int, 4> surfaceMaps[] = {{0, 1, 2, 3}, {1, 3, 0, 2}, {3, 2, 1, 0}, {2, 0, 3, 1},
                                              {0, 2, 1, 3}, {1, 0, 3, 2}, {3, 1, 2, 0}, {2, 3, 0, 1}};

void Orient(kxCurve& cv, int orientation) {
  if (orientation != 0) cv.Reverse();
}
void Orient(kxSurface& sf, int orientation) {
  if (orientation % 4 != 0) sf.RotPrm(orientation % 4);
  if (orientation >= 4) sf.Reverse();
}

// Whether it is of a kind that can be an instance.
bool MayRepeat(const kxCurve& cv) { return cv.HasPieces(); }
bool MayRepeat(const kxSurface& sf) {
  return sf.SfData() && sf.SfType() != kxSfIsPlane && sf.SfType() != kxSfIsGregory;
}

// The box is that of the control points.
double evalTrsKey(const kxCurve& cv, const kxBox& box) {
  if (cv.IsCirc(nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, kxNear(box))) return noKey;
  return (cv.EndPnt() - cv.StrPnt()).Length();
}
double evalTrsKey(const kxSurface& sf, const kxBox& box) {
  if (sf.IsPlane(nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, kxNear(box))) return noKey;
  const auto [p00, p10, p01, p11] = Corners(sf);
  return (p10 - p11).Length() + (p00 - p10).Length() + (p11 - p01).Length() + (p01 - p00).Length();
}

std::pair<const kxCvData*, bool> SideOf(const kxCurve& cv) { return {cv.CvData(), cv.TstDir()}; }
std::pair<const kxSfData*, bool> SideOf(const kxSurface& sf) { return {sf.SfData(), sf.TstNorm()}; }

// How near a copy comes to its master, all of it and at the corners. What lies farther out has lost more to
// the rounding of a file.
struct Tolerances {
  double near = 0, rounding = 0;

  // A coarse model may still have small shapes.
  static Tolerances Of(const kxBox& box) {
    return {kxNear(box), kxNear(box, kxRounding(box, kxCurEps().EpsMdl()))};
  }
  Tolerances Widest(const Tolerances& other) const {
    return {std::max(near, other.near), std::max(rounding, other.rounding)};
  }
};

// Tries each orientation with each way to flip the signs: where one move takes all corners to their places,
// the whole is compared. The first that fits is noted in the copy. False when none does.
template <class Geometry>
bool Match(const Geometry& master, const Geometry& other, const auto& maps, const Tolerances& tol,
           kxCopy& copy) {
  const auto from = Corners(master), to = Corners(other);
  for (int orientation = 0; orientation < std::ssize(maps); ++orientation) {
    for (int signs = 0; signs < std::ssize(kxSignVectors); ++signs) {
      const auto moveOf = [&](std::size_t i) {
        return to[i] - Flipped(from[maps[orientation][i]], kxSignVectors[signs]);
      };
      const kxVector move = moveOf(0);
      std::size_t landed = 1;
      while (landed < to.size() && moveOf(landed).IsSame(move, tol.rounding)) ++landed;
      if (landed < to.size()) continue;

      copy = {nullptr, orientation, signs, move};
      Geometry image = master;
      Orient(image, orientation);
      if (other.IsSame(image.Trans(kxFlipAndMove(signs, move)), kxFalse, tol.near)) return true;
    }
  }
  return false;
}

bool cmpTrsGeom(const kxCurve& master, const kxCurve& other, const Tolerances& tol, kxCopy& copy) {
  return master.CvType() == other.CvType() && Match(master, other, curveMaps, tol, copy);
}

bool cmpTrsGeom(const kxSurface& master, const kxSurface& other, const Tolerances& tol, kxCopy& copy) {
  const auto upright = [](const kxSurface& sf) {  // the same normal, by its parameters alone
    return sf.TstNorm() ? kxSurface(sf.RevNorm().Reverse()) : sf;
  };
  return master.SfType() == other.SfType() && Match(upright(master), upright(other), surfaceMaps, tol, copy);
}

// Appends the shells of a group and of all below it that have not been seen, children first.
void collectTrsGroup(kxGroup* top, Visited<kxGroup>& seen, kxList<const kxShell*>& shells) {
  kxList<const kxGroup*> path = {top};
  kxGroup* child = top->TopChGrp();  // the next one of the last group of the path
  while (!path.empty()) {
    const kxGroup* const group = path.back();
    if (!child) {
      for (const kxShell* shell : group->AllShl()) shells.push_back(shell);
      path.pop_back();
      if (!path.empty()) child = path.back()->NextChGrp(group);
    } else if (seen.Add(child)) {
      path.push_back(child);
      child = child->TopChGrp();
    } else {
      child = group->NextChGrp(child);
    }
  }
}

// The shells of the current model: first those outside groups, then from the top groups down.
kxList<const kxShell*> AllShells() {
  const kxModel* const model = kx_World->ReqMdl();
  kxList<const kxShell*> shells;
  for (const kxShell* shell = model->TopShl(); shell; shell = shell->NextShl()) {
    if (!shell->ShlGrp()) shells.push_back(shell);
  }
  Visited<kxGroup> seen;
  for (kxGroup* group = model->TopGrp(); group; group = group->NextGrp()) {
    if (!group->HasPrGrp(nullptr)) collectTrsGroup(group, seen, shells);
  }
  return shells;
}

// Calls visit for each edge with its curve, or each face with its surface.
template <class Geometry, class Visit>
void ForGeometry(std::span<const kxShell* const> shells, Visit visit) {
  for (const kxShell* shell : shells) {
    kxAssert(shell->ShlGm() != nullptr);
    if (SetType(shell) != kxSsAll) continue;
    if constexpr (std::is_same_v<Geometry, kxCurve>) {
      for (kxEdge* edge = shell->TopEd(); edge; edge = edge->NextEd()) visit(edge, CurveOf(edge));
    } else if (shell->ShlSs()) {
      for (kxFace* face = shell->TopFc(); face; face = face->NextFc()) visit(face, face->FcSf());
    }
  }
}

// One search, among curves or among surfaces.
template <class Geometry>
class Detection {
 public:
  explicit Detection(bool isExact) : isExact_(isExact) {}

  kxList<kxList<kxCopy>> chkTrsGeom(std::span<const kxShell* const> shells) {
    ForGeometry<Geometry>(shells,
                          [this](kxElem* element, const Geometry* geometry) { Collect(element, geometry); });
    std::erase_if(candidates_, [](const topoGeom& candidate) { return !(candidate.key >= 0); });
    for (const topoGeom& candidate : candidates_) widest_ = widest_.Widest(candidate.tol);
    std::sort(candidates_.begin(), candidates_.end(), compTopoGeom);
    auto next = candidates_.begin();  // to enter the window
    for (const topoGeom& first : candidates_) {
      if (first.index == settled) continue;
      const double limit = first.key + keyWindow * widest_.rounding;
      for (; next != candidates_.end() && next->key <= limit; ++next) Enter(*next);
      while (first.index != settled) FormClass();
    }
    return std::move(classes_);
  }

 private:
  struct topoGeom {
    kxList<kxElem*> elements;  // thousands may use the same data from the same side
    const Geometry* geometry;
    int index;  // in the order of collection
    double key;
    kxVector extent;  // of the control points
    Tolerances tol;
  };

  static bool compTopoGeom(const topoGeom& a, const topoGeom& b) {
    return a.key != b.key ? a.key < b.key : a.index < b.index;
  }

  void Collect(kxElem* element, const Geometry* geometry) {
    if (!geometry || !MayRepeat(*geometry)) return;
    const auto [data, isTurned] = SideOf(*geometry);
    const int index = static_cast<int>(candidates_.size());
    const auto [place, isNew] = places_[isTurned].try_emplace(data, index);
    if (isNew) {
      const kxBox box = data->BndBox(0);
      const kxVector extent = box.MaxPnt() - box.MinPnt();
      candidates_.push_back({{}, geometry, index, evalTrsKey(*geometry, box), extent, Tolerances::Of(box)});
    }
    candidates_[place->second].elements.push_back(element);
  }

  // Control points that agree have boxes that agree within twice the tolerance, however flipped and moved.
  static bool MayMatch(const topoGeom& a, const topoGeom& b) {
    const kxVector d = a.extent - b.extent;
    return std::max({std::abs(d.X()), std::abs(d.Y()), std::abs(d.Z())}) <= 2 * a.tol.Widest(b.tol).near;
  }

  // The sum of the box's sides. It finds the few of a large window that may match.
  static double Girth(const topoGeom& c) {
    const double girth = c.extent * kxVector(1, 1, 1);
    return std::isnan(girth) ? 0 : girth;
  }

  void Enter(topoGeom& candidate) {
    byIndex_.emplace(candidate.index, &candidate);
    byGirth_.emplace(Girth(candidate), &candidate);
  }
  void Settle(topoGeom& candidate) {
    byIndex_.erase({std::exchange(candidate.index, settled), &candidate});
    byGirth_.erase({Girth(candidate), &candidate});
  }

  // The window's candidate that was collected first is tried as the master of the others.
  void FormClass() {
    topoGeom& master = *byIndex_.begin()->second;
    Settle(master);
    kxList<kxCopy> members;
    const auto add = [&members](const topoGeom& candidate, kxCopy copy) {
      for (kxElem* element : candidate.elements) {
        copy.element = element;
        members.push_back(copy);
      }
    };
    add(master, {});

    const double reach = 3 * 2 * widest_.near;  // see MayMatch
    auto next = byGirth_.lower_bound({Girth(master) - reach, candidates_.data()});
    while (next != byGirth_.end() && next->first <= Girth(master) + reach) {
      topoGeom& candidate = *(next++)->second;
      if (!MayMatch(master, candidate)) continue;
      Tolerances tol = master.tol.Widest(candidate.tol);
      if (isExact_) tol.rounding = kxCurEps().Eps1();
      kxCopy copy;
      if (!cmpTrsGeom(*master.geometry, *candidate.geometry, tol, copy)) continue;
      add(candidate, copy);
      Settle(candidate);
    }
    if (members.size() > 1) classes_.push_back(std::move(members));
  }

  const bool isExact_;
  kxList<topoGeom> candidates_;
  kxMap<const void*, int> places_[2];  // of data among the candidates, by the side from which it is used
  Tolerances widest_;
  kxList<kxList<kxCopy>> classes_;

  // The window: the candidates that are not settled, up to a little above the lowest key among them.
  template <class Key, class Entry = std::pair<Key, topoGeom*>>
  using Ordered = std::set<Entry, std::less<>, kxAllocator<Entry>>;
  Ordered<int> byIndex_;
  Ordered<double> byGirth_;
};

// Finds the classes of one shell, or of the model, and labels their members by attributes, in place of those
// of an earlier search. Returns the next free number.
template <class Geometry>
int Label(const kxShell* shell, const char* className, const char* matrixName, int number) {
  const kxList<const kxShell*> shells = shell ? kxList<const kxShell*>{shell} : AllShells();
  ForGeometry<Geometry>(shells, [&](kxElem* element, const Geometry*) {
    element->DelAttr(className, 0);
    element->DelAttr(matrixName, 0);
  });
  for (const kxList<kxCopy>& members : kxFindCopies<Geometry>(shells, false)) {
    for (const kxCopy& copy : members) {
      const auto set = [&copy](const kxPtr<kxAtData>& attribute, const void* values, int n) {
        attribute->SetData(values, n);
        copy.element->SetAttr(attribute, 0);
      };
      const int membership[] = {number, members[0].element->ElID(), copy.orientation};
      set(new kxAtInt(className), membership, 3);
      if (&copy == &members[0]) continue;
      const kxMatrix transform = kxFlipAndMove(copy.signs, copy.move);
      set(new kxAtMatrix(matrixName), &transform, 1);
    }
    ++number;
  }
  return number;
}

}  // namespace

template <class Geometry>
kxList<kxList<kxCopy>> kxFindCopies(std::span<const kxShell* const> shells, bool isExact) {
  return Detection<Geometry>(isExact).chkTrsGeom(shells);
}
template kxList<kxList<kxCopy>> kxFindCopies<kxCurve>(std::span<const kxShell* const>, bool);
template kxList<kxList<kxCopy>> kxFindCopies<kxSurface>(std::span<const kxShell* const>, bool);

int kxEuler0::ChkTrsSf(kxShell* s, const char* className, const char* matrixName, int first) {
  return Label<kxSurface>(s, className, matrixName, first);
}
int kxEuler0::ChkTrsCv(kxShell* s, const char* className, const char* matrixName, int first) {
  return Label<kxCurve>(s, className, matrixName, first);
}
