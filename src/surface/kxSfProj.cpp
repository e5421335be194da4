// Projection of points onto surfaces without a closed form: steps in the tangent plane, and for surfaces of
// several pieces a search among them.
#include <algorithm>
#include <cmath>
#include <limits>
#include <tuple>
#include <utility>

#include "foundation/kxBox.h"
#include "foundation/kxEps.h"
#include "surface/kxSfData.h"

namespace {

constexpr double sharp = 0.01;    // the steps converge within this share of Eps1
constexpr double margin = 0.01;   // how far the steps may leave the unit square when the foot must lie inside
constexpr int maxRestarts = 8;    // of one iteration
constexpr double farAway = 1000;  // parameters beyond this show that the steps diverge

bool IsWithin(double u, double v, double beyond) {
  return u >= -beyond && u <= 1 + beyond && v >= -beyond && v <= 1 + beyond;
}

// One smooth piece of a surface, over its own unit square.
class Piece {
 public:
  Piece(const kxSfData& data, int i, int j) : data_(data), i_(i), j_(j) {}

  void PosDrv(double u, double v, kxVector* pos, kxVector* du = nullptr, kxVector* dv = nullptr) const {
    data_.PiecePosDrv(i_, j_, u, v, pos, du, dv);
  }
  kxBox BndBox() const { return data_.PieceBox(i_, j_); }
  bool ProjPnt(const kxVector& point, kxVector* foot, double* u, double* v, double* dist, kxBool inside,
               double maxDist, kxBool useStart, double uStart, double vStart) const;

 private:
  // Start parameters (true: good ones), and the iteration from them.
  bool projInitParam(const kxVector& point, double* u, double* v) const;
  bool projRealParam(const kxVector& point, double u, double v, double maxDist, kxBool inside, kxVector* foot,
                     double* uOut, double* vOut, double* dist, int n) const;

  const kxSfData& data_;
  const int i_, j_;
};

// Whether (u, v) lies beyond a side of the unit square, by the given distance, that is a single point; the
// middle of the first such side goes to poleU and poleV.
bool IsBeyondPole(const Piece& piece, double u, double v, double beyond, double* poleU, double* poleV) {
  const double param[2] = {u, v};
  for (int d : {0, 1}) {
    for (int end : {0, 1}) {
      if (end ? param[d] < 1 + beyond : param[d] > -beyond) continue;
      kxVector first, last;
      piece.PosDrv(d == 0 ? end : 0, d == 0 ? 0 : end, &first);
      piece.PosDrv(d == 0 ? end : 1, d == 0 ? 1 : end, &last);
      if (!first.IsSame(last, kxCurEps().Eps1())) continue;
      *poleU = d == 0 ? end : 0.5;
      *poleV = d == 0 ? 0.5 : end;
      return true;
    }
  }
  return false;
}

bool Piece::projInitParam(const kxVector& point, double* u, double* v) const {
  const double eps1 = kxCurEps().Eps1(), eps0 = kxCurEps().Eps0();
  *u = *v = 0.5;

  kxVector corner[4], du[4], dv[4];  // corner k lies at (k & 1, k >> 1)
  for (int k = 0; k < 4; ++k) {
    PosDrv(k & 1, k >> 1, &corner[k], &du[k], &dv[k]);
    if (!point.IsSame(corner[k], eps1 * sharp)) continue;
    *u = k & 1;
    *v = k >> 1;
    return true;
  }

  // The mean of what the four corners make of the point when the surface is taken as flat there.
  const auto estimate = [&] {
    double uSum = 0, vSum = 0;
    for (int k = 0; k < 4; ++k) {
      double a, b;
      if (!(point - corner[k]).Divide(du[k], dv[k], &a, &b, eps1, eps0)) return false;
      a += k & 1;
      b += k >> 1;
      if (!IsWithin(a, b, 0.5)) return false;
      uSum += a;
      vSum += b;
    }
    *u = uSum / 4;
    *v = vSum / 4;
    return true;
  };
  if (estimate()) return true;
  for (int k = 0; k < 4; ++k) {
    du[k] = corner[k | 1] - corner[k & 2];
    dv[k] = corner[k | 2] - corner[k & 1];
  }
  if (estimate()) return true;

  double nearest2 = std::numeric_limits<double>::infinity();
  const auto consider = [&](double a, double b, const kxVector& sample) {
    const double dist2 = (sample - point).Length2();
    if (!(dist2 < nearest2)) return;
    nearest2 = dist2;
    *u = a;
    *v = b;
  };
  const auto sample = [&](double a, double b) {
    kxVector pos;
    PosDrv(a, b, &pos);
    consider(a, b, pos);
  };
  for (int k = 0; k < 4; ++k) {
    if (du[k].IsZero(eps1) || dv[k].IsZero(eps1)) {  // the steps can't start from a pole
      sample(k & 1 ? 0.9 : 0.1, k & 2 ? 0.9 : 0.1);
    } else {
      consider(k & 1, k >> 1, corner[k]);
    }
  }
  for (const auto& [a, b] : {std::pair(0.5, 0.1), {0.1, 0.5}, {0.5, 0.5}, {0.9, 0.5}, {0.5, 0.9}})
    sample(a, b);
  return false;
}

bool Piece::projRealParam(const kxVector& point, double u, double v, double maxDist, kxBool inside,
                          kxVector* foot, double* uOut, double* vOut, double* dist, int n) const {
  const double eps1 = kxCurEps().Eps1(), eps0 = kxCurEps().Eps0();
  kxVector pos, previous = point;
  for (int steps = 0, restarts = 0;; ++steps) {
    if (steps == 16 * n) return false;
    kxVector du, dv;
    PosDrv(u, v, &pos, &du, &dv);
    if (pos.IsSame(previous, eps1 * sharp)) break;

    double a, b;
    if (!(point - pos).Divide(du, dv, &a, &b, eps1, eps0)) {
      if (restarts++ == maxRestarts) return false;
      u += u <= 0.5 ? 0.05 : -0.05;
      v += v <= 0.5 ? 0.05 : -0.05;
      continue;
    }
    u += a;
    v += b;
    previous = pos;
    if (!inside) {
      if (!(std::abs(u) <= farAway && std::abs(v) <= farAway)) return false;
    } else if (!IsWithin(u, v, margin)) {
      if (restarts++ == maxRestarts) return false;
      u = std::clamp(u, -margin, 1 + margin);
      v = std::clamp(v, -margin, 1 + margin);
    }
  }

  if (!inside) {
    double poleU, poleV;
    if (IsBeyondPole(*this, u, v, margin, &poleU, &poleV)) return false;
  } else if (!IsWithin(u, v, 0)) {
    const kxVector outside = pos;
    u = std::clamp(u, 0.0, 1.0);
    v = std::clamp(v, 0.0, 1.0);
    PosDrv(u, v, &pos);
    if (!pos.IsSame(outside, eps1)) return false;
  }
  const double distance = (pos - point).Length();
  if (maxDist > 0 && distance > maxDist) return false;
  *foot = pos;
  *uOut = u;
  *vOut = v;
  *dist = distance;
  return true;
}

bool Piece::ProjPnt(const kxVector& point, kxVector* foot, double* u, double* v, double* dist, kxBool inside,
                    double maxDist, kxBool useStart, double uStart, double vStart) const {
  if (inside && maxDist > 0 && !BndBox().Resize(maxDist).IntPnt(point)) return false;

  const bool isGood = (useStart || projInitParam(point, &uStart, &vStart)) && IsWithin(uStart, vStart, 0);
  const int n = isGood ? 1 : 2;
  kxVector pos;
  double a, b, distance;
  if (!projRealParam(point, uStart, vStart, maxDist, inside, &pos, &a, &b, &distance, n)) return false;

  if (!isGood && !IsWithin(a, b, 0.001)) {  // try again from within the square
    const auto inwards = [](double t) { return t == 0 ? 0.1 : t == 1 ? 0.9 : t; };
    const double uNext = inwards(uStart), vNext = inwards(vStart);
    kxVector otherPos;
    double otherA, otherB, otherDistance;
    if ((uNext != uStart || vNext != vStart) &&
        projRealParam(point, uNext, vNext, maxDist, inside, &otherPos, &otherA, &otherB, &otherDistance, n) &&
        IsWithin(otherA, otherB, 0)) {
      pos = otherPos;
      a = otherA;
      b = otherB;
      distance = otherDistance;
    }
  }

  double poleU, poleV;
  if (!inside && !IsWithin(a, b, 0) && IsBeyondPole(*this, a, b, -0.001, &poleU, &poleV)) {
    kxVector pole;
    PosDrv(poleU, poleV, &pole);
    if (pole.IsSame(point, maxDist > 0 ? maxDist : kxCurEps().Tol1())) {
      pos = pole;
      a = poleU;
      b = poleV;
      distance = (pole - point).Length();
    }
  }
  if (foot) *foot = pos;
  if (u) *u = a;
  if (v) *v = b;
  if (dist) *dist = distance;
  return true;
}

// A foot on one piece. Directions are 0 for u and 1 for v.
struct PieceFoot {
  int piece[2] = {0, 0};
  double param[2] = {0, 0};   // over the piece's unit square
  double excess[2] = {0, 0};  // how far they lie outside it
  kxVector pos;
  double dist = 0;

  bool IsInside() const { return excess[0] == 0 && excess[1] == 0; }
};

// One projection onto a grid of pieces. It starts on the piece that looks nearest and may go over to the one
// that holds the parameters found there; if that doesn't settle it, the other pieces are tried in rings.
class PieceSearch {
 public:
  PieceSearch(const kxSfData& data, std::span<const double> uBreaks, std::span<const double> vBreaks,
              const kxVector& point, kxBool inside, double maxDist)
      : data_(data),
        breaks_{uBreaks, vBreaks},
        count_{static_cast<int>(uBreaks.size()) - 1, static_cast<int>(vBreaks.size()) - 1},
        point_(point),
        inside_(inside),
        maxDist_(maxDist),
        bound_(maxDist) {
    kxAssert(count_[0] > 0 && count_[1] > 0);
  }

  void StartNearest();
  void StartAt(double u, double v);
  bool Run();
  void Answer(kxVector* foot, double* u, double* v, double* dist) const;

 private:
  double Span(int d, int i) const { return breaks_[d][i + 1] - breaks_[d][i]; }
  double Global(int d, int i, double t) const { return (1 - t) * breaks_[d][i] + t * breaks_[d][i + 1]; }
  // The piece that holds a parameter of the surface, and the parameter there.
  void Locate(int d, double t, int* i, double* local) const {
    const std::span<const double> inner = breaks_[d].subspan(1, count_[d] - 1);
    *i = static_cast<int>(std::ranges::upper_bound(inner, t) - inner.begin());
    *local = (t - breaks_[d][*i]) / Span(d, *i);
  }
  kxVector At(const int (&at)[2], const double (&param)[2]) const;

  bool IsInner(const int (&at)[2]) const {
    return at[0] > 0 && at[0] < count_[0] - 1 && at[1] > 0 && at[1] < count_[1] - 1;
  }
  bool Walk();
  bool SearchRings();
  bool Try(const int (&at)[2]);
  bool Project(const int (&at)[2], const Piece& piece, kxBool inside, double bound, kxBool useStart,
               const double (&start)[2], PieceFoot* foot) const;
  bool LeavesClosed(const PieceFoot& foot);
  bool IsAllowed(const PieceFoot& foot) const;
  bool IsBetter(const PieceFoot& foot) const;
  bool Take(const PieceFoot& foot, const Piece& piece);
  bool isRealProjPnt(const PieceFoot& foot, const Piece& piece) const;

  const kxSfData& data_;
  const std::span<const double> breaks_[2];
  const int count_[2];
  const kxVector point_;
  const kxBool inside_;
  const double maxDist_;

  int first_[2] = {0, 0};         // the start piece
  double startDist2_ = 0;         // of the point from the start point
  int walk_[2] = {0, 0};          // the last piece of the walk
  double start_[2] = {0.5, 0.5};  // and the parameters it started with
  kxBool useStart_ = kxFalse;

  bool found_ = false;
  PieceFoot best_;
  double bound_;  // feet farther away are of little interest; 0: none yet
  bool knowsClosed_ = false;
  bool closed_[2] = {false, false};
};

kxVector PieceSearch::At(const int (&at)[2], const double (&param)[2]) const {
  kxVector pos;
  Piece(data_, at[0], at[1]).PosDrv(param[0], param[1], &pos);
  return pos;
}

void PieceSearch::StartNearest() {
  std::tie(first_[0], first_[1]) = data_.NearestPiece(point_);
  startDist2_ = (At(first_, start_) - point_).Length2();
}

void PieceSearch::StartAt(double u, double v) {
  Locate(0, u, &first_[0], &start_[0]);
  Locate(1, v, &first_[1], &start_[1]);
  startDist2_ = (At(first_, start_) - point_).Length2();
  useStart_ = kxTrue;
}

bool PieceSearch::Run() {
  if (!Walk() && !SearchRings() && !found_) return false;
  if (maxDist_ > 0 && best_.dist > maxDist_) return false;
  const double beyond = best_.dist - kxCurEps().Tol1();  // a foot farther away than the start is no answer
  return !(beyond > 0 && beyond * beyond > startDist2_);
}

void PieceSearch::Answer(kxVector* foot, double* u, double* v, double* dist) const {
  if (foot) *foot = best_.pos;
  if (u) *u = Global(0, best_.piece[0], best_.param[0]);
  if (v) *v = Global(1, best_.piece[1], best_.param[1]);
  if (dist) *dist = best_.dist;
}

// True when it has settled the answer.
bool PieceSearch::Walk() {
  std::copy_n(first_, 2, walk_);
  for (bool isSecond = false;; isSecond = true) {
    const Piece piece(data_, walk_[0], walk_[1]);
    PieceFoot foot;
    if (!Project(walk_, piece, inside_ || IsInner(walk_), bound_, useStart_ || isSecond, start_, &foot))
      return false;
    if (LeavesClosed(foot)) return false;
    if (IsAllowed(foot)) return Take(foot, piece);
    if (isSecond) return false;

    int next[2];
    double start[2];
    for (int d : {0, 1}) Locate(d, Global(d, walk_[d], foot.param[d]), &next[d], &start[d]);
    if (std::equal(next, next + 2, walk_)) return false;
    std::copy_n(next, 2, walk_);
    std::copy_n(start, 2, start_);
  }
}

// Goes round the start piece in growing squares, counter-clockwise from the lowest corner; true when the
// answer is settled before the end.
bool PieceSearch::SearchRings() {
  struct Side {
    int moving, step, offset;  // the direction it runs in, and on which side of the start piece it lies
  };
  static constexpr Side sides[4] = {{0, 1, -1}, {1, 1, 1}, {0, -1, 1}, {1, -1, -1}};
  const int reach = std::max({first_[0], count_[0] - 1 - first_[0], first_[1], count_[1] - 1 - first_[1]});
  for (int r = 1; r <= reach; ++r) {
    for (const auto& [m, step, offset] : sides) {
      int at[2];
      at[1 - m] = first_[1 - m] + offset * r;
      if (at[1 - m] < 0 || at[1 - m] >= count_[1 - m]) continue;
      // From one corner of the ring up to the next, as far as there are pieces.
      const int from = first_[m] - step * r, to = first_[m] + step * r;
      const int begin = std::clamp(from, step > 0 ? 0 : -1, step > 0 ? count_[m] : count_[m] - 1);
      const int end = std::clamp(to, step > 0 ? 0 : -1, step > 0 ? count_[m] : count_[m] - 1);
      for (at[m] = begin; at[m] != end; at[m] += step) {
        if (Try(at)) return true;
      }
    }
  }
  return false;
}

// Projects onto another piece and keeps the better foot; true when that settles the answer.
bool PieceSearch::Try(const int (&at)[2]) {
  if (found_ && std::equal(at, at + 2, best_.piece)) return false;
  const kxEpsValues& eps = kxCurEps();
  const bool isInner = IsInner(at);
  const kxBool inside = inside_ || isInner;
  double bound = 0;
  if (bound_ > 0 && bound_ <= eps.Tol1()) {
    bound = eps.Tol1();
  } else if (found_ && eps.IsZero(best_.excess[0], eps.Eps0()) && eps.IsZero(best_.excess[1], eps.Eps0())) {
    bound = bound_;
  }

  const Piece piece(data_, at[0], at[1]);
  if (!inside && bound > 0) {
    kxBox box = piece.BndBox();
    const kxVector centre = box.CenPnt();
    box = kxBox(box.MinPnt_().Scale(centre, 2), box.MaxPnt_().Scale(centre, 2), kxSpModel, eps.Eps1());
    if (!box.Resize(bound).IntPnt(point_)) return false;
  }
  double start[2];
  for (int d : {0, 1}) start[d] = at[d] < walk_[d] ? 1 : at[d] > walk_[d] ? 0 : start_[d];
  PieceFoot foot;
  if (!Project(at, piece, inside, bound, isInner, start, &foot)) return false;
  if (found_ && foot.dist > bound_ && best_.IsInside()) return false;
  if (LeavesClosed(foot) || (found_ && !IsBetter(foot)) || !IsAllowed(foot)) return false;
  return Take(foot, piece);
}

bool PieceSearch::Project(const int (&at)[2], const Piece& piece, kxBool inside, double bound,
                          kxBool useStart, const double (&start)[2], PieceFoot* foot) const {
  if (!piece.ProjPnt(point_, &foot->pos, &foot->param[0], &foot->param[1], &foot->dist, inside, bound,
                     useStart, start[0], start[1]))
    return false;
  kxAssert(foot->dist >= 0 && (bound == 0 || foot->dist <= bound + kxCurEps().Eps1()));
  const double snap = 10 * kxCurEps().Eps0Set();
  for (int d : {0, 1}) {
    foot->piece[d] = at[d];
    double& t = foot->param[d];
    const double excess = t < 0 ? -t : t > 1 ? t - 1 : 0;
    if (excess > 0 && excess <= snap) t = t < 0 ? 0 : 1;
    foot->excess[d] = excess <= snap ? 0 : excess;
  }
  return true;
}

// Whether the foot lies off its piece in a direction in which the surface is closed.
bool PieceSearch::LeavesClosed(const PieceFoot& foot) {
  if (foot.IsInside()) return false;
  if (!knowsClosed_) {
    closed_[0] = data_.BndStat(kxPrmU, kxCurEps().Eps1()) > 0;
    closed_[1] = data_.BndStat(kxPrmV, kxCurEps().Eps1()) > 0;
    knowsClosed_ = true;
  }
  return (closed_[0] && foot.excess[0] != 0) || (closed_[1] && foot.excess[1] != 0);
}

// A foot off its piece counts only near it and beyond the border of the surface.
bool PieceSearch::IsAllowed(const PieceFoot& foot) const {
  for (int d : {0, 1}) {
    const double t = foot.param[d];
    if (foot.excess[d] == 0) continue;
    if (!(foot.excess[d] < 0.5 && foot.piece[d] == (t < 0 ? 0 : count_[d] - 1))) return false;
  }
  return true;
}

bool PieceSearch::IsBetter(const PieceFoot& foot) const {
  if (bound_ > 2 * foot.dist) return true;
  if (foot.dist > 2 * bound_) return false;
  if (foot.IsInside() && best_.IsInside()) return foot.dist < bound_;
  const auto excess2 = [](const PieceFoot& f) {
    return f.excess[0] * f.excess[0] + f.excess[1] * f.excess[1];
  };
  return excess2(foot) < excess2(best_);
}

// Makes it the best foot; true when no other piece needs to be looked at.
bool PieceSearch::Take(const PieceFoot& foot, const Piece& piece) {
  best_ = foot;
  found_ = true;
  if (bound_ == 0 || foot.dist < bound_) bound_ = foot.dist;
  return foot.excess[0] <= 0.01 && foot.excess[1] <= 0.01 && isRealProjPnt(foot, piece);
}

// Whether the point lies next to the surface: within a hundredth of its speed along each parameter.
bool PieceSearch::isRealProjPnt(const PieceFoot& foot, const Piece& piece) const {
  if (foot.dist <= kxCurEps().Tol1()) return true;
  kxVector speed[2];
  piece.PosDrv(foot.param[0], foot.param[1], nullptr, &speed[0], &speed[1]);
  for (int d : {0, 1}) {
    const double scaled = Span(d, foot.piece[d]) * foot.dist;
    if (!(scaled * scaled <= 0.01 * 0.01 * speed[d].Length2())) return false;
  }
  return true;
}

}  // namespace

kxBool kxSfData::ProjPntNoSegment(const kxVector& point, kxVector* foot, double* u, double* v, double* dist,
                                  kxBool inside, double maxDist, kxBool useStart, double uStart,
                                  double vStart) const {
  return Piece(*this, 0, 0).ProjPnt(point, foot, u, v, dist, inside, maxDist, useStart, uStart, vStart);
}

kxBool kxSfData::ProjPntSegment(std::span<const double> uBreaks, std::span<const double> vBreaks,
                                const kxVector& point, kxVector* foot, double* u, double* v, double* dist,
                                kxBool inside, double maxDist, kxBool useStart, double uStart,
                                double vStart) const {
  PieceSearch search(*this, uBreaks, vBreaks, point, inside, maxDist);
  if (useStart) {
    search.StartAt(uStart, vStart);
  } else {
    search.StartNearest();
  }
  if (!search.Run()) return kxFalse;
  search.Answer(foot, u, v, dist);
  return kxTrue;
}
