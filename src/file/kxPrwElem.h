// The records of the binary model file: what stands between its bytes and the elements of a model.
//
// Every index in a record is one into the point table of its shell. Accessors that end in Ptr give the place
// of an index, for a writer that knows its value only later.
#pragma once

#include "foundation/kxArray.h"
#include "foundation/kxKnot.h"
#include "foundation/kxPtr.h"
#include "foundation/kxVector.h"

class kxPrwFields;
class kxPrwFile;

// The high byte is the family of a type; files hold the low one.
enum kxPrwElType : int {
  kxPrwNone = 0,
  kxPrwIsAttr = 1,
  kxPrwIsVert = 0x101,
  kxPrwIsEdge,
  kxPrwIsFace,
  kxPrwIsShell,
  kxPrwIsCvRef = 0x201,
  kxPrwIsCvCirc,
  kxPrwIsCvBez3,
  kxPrwIsCvCmp,
  kxPrwIsCvNurbs,
  kxPrwIsSfRef = 0x301,
  kxPrwIsSfPlane,
  kxPrwIsSfSphere,
  kxPrwIsSfCylndr,
  kxPrwIsSfCone,
  kxPrwIsSfTorus,
  kxPrwIsSfCmp,
  kxPrwIsSfNurbs,
};

// A record is made empty by kxPrwNew or Create, filled once by Read or its setters, and held by kxPrwPtr.
class kxPrwElem : public kxBucketMem {
 public:
  static kxPrwPtr<kxPrwElem> Create(kxPrwElType type);  // null for an unknown type

  kxPrwElem(const kxPrwElem&) = delete;
  kxPrwElem& operator=(const kxPrwElem&) = delete;
  ~kxPrwElem() override = default;

  // False when bytes could not be moved. What the format doesn't allow raises kxErrAssert.
  virtual kxBool Read(kxPrwFile* file);
  virtual kxBool Write(kxPrwFile* file);
  virtual const char* IsA() const = 0;

  kxPrwElType GetType() const { return type_; }
  int GetTag() const { return tag_; }  // of the element; it stands before the record, not in it
  void SetTag(int tag) { tag_ = tag; }

  unsigned IncRefCnt() { return IncCnt(); }
  unsigned DecRefCnt() { return DecCnt(); }

 protected:
  explicit kxPrwElem(kxPrwElType type) : type_(type) {}

 private:
  virtual bool Layout(kxPrwFields& io) = 0;

  const kxPrwElType type_;
  int tag_ = 0;
};

template <class Record>
kxPrwPtr<Record> kxPrwNew() {
  Record* const record = new Record;
  if (!record) kxErrNoMemory().Throw(__FILE__, __LINE__);
  return record;
}

// One attribute of an element, and a link in the chain of all of them.
class kxPrwAttr final : public kxPrwElem {
 public:
  static constexpr int typeSize = 2;  // the first characters of the name
  static constexpr int keySize = 14;  // the others, filled up with zeros

  kxPrwAttr() : kxPrwElem(kxPrwIsAttr) {}
  ~kxPrwAttr() override;
  const char* IsA() const override { return "kxPrwAttr"; }

  int Klass() const { return klass_; }  // the low byte of a kxAtClass
  void SetKlass(int klass) { klass_ = klass & 0xFF; }
  char* Type() { return name_; }
  char* Key() { return name_ + typeSize; }
  const kxArray<char>& GetData() const { return data_; }  // what kxAtData::Encode gives
  void SetData(const char* data, int n) { data_ = kxArray<char>(data, n, 1); }
  const kxPrwPtr<kxPrwAttr>& Next() const { return next_; }
  void SetNext(kxPrwPtr<kxPrwAttr> next) { next_ = std::move(next); }

 private:
  bool Layout(kxPrwFields& io) override;

  kxPrwPtr<kxPrwAttr> next_;
  int klass_ = 0;
  char name_[typeSize + keySize] = {};
  kxArray<char> data_;
};

// Curves and surfaces. One with an id of 0 or more can be named by references.

class kxPrwGeom : public kxPrwElem {
 public:
  int GetId() const { return id_; }
  void SetId(int id) { id_ = id; }

 protected:
  using kxPrwElem::kxPrwElem;

 private:
  int id_ = -1;
};

class kxPrwCurv : public kxPrwGeom {
 public:
  static constexpr int family = 0x200;
  static constexpr kxPrwElType reference = kxPrwIsCvRef;

 protected:
  using kxPrwGeom::kxPrwGeom;
};

class kxPrwSurf : public kxPrwGeom {
 public:
  static constexpr int family = 0x300;
  static constexpr kxPrwElType reference = kxPrwIsSfRef;

 protected:
  using kxPrwGeom::kxPrwGeom;
};

// A copy of another curve or surface: turned in its parameters, reflected, and moved by a vector. Bits 0 to 2
// of the mode say how it is turned, bits 4 to 6 which coordinates change their signs.
template <class Geometry>
class kxPrwRef : public Geometry {
 public:
  void SetRef(kxPrwPtr<Geometry> master, int mode, const kxVector& move);  // once
  void SetRefLate(kxPrwFile* file);  // after Read: finds the master among the stream's shared records
  kxPrwPtr<Geometry> GetRef(int* mode, kxVector* move) const {
    if (mode) *mode = mode_;
    if (move) *move = move_;
    return master_;
  }

 protected:
  kxPrwRef() : Geometry(Geometry::reference) {}

 private:
  bool Layout(kxPrwFields& io) override;

  kxPrwPtr<Geometry> master_;
  int masterId_ = -1;  // from Read to SetRefLate
  int mode_ = -1;
  kxVector move_;
};

extern template class kxPrwRef<kxPrwCurv>;
extern template class kxPrwRef<kxPrwSurf>;

class kxPrwCvRef final : public kxPrwRef<kxPrwCurv> {
 public:
  const char* IsA() const override { return "kxPrwCvRef"; }
};

class kxPrwSfRef final : public kxPrwRef<kxPrwSurf> {
 public:
  const char* IsA() const override { return "kxPrwSfRef"; }
};

// The accessors of an index, of a real, and of a list of either.
#define KX_PRW_INDEX(Name, field)         \
  int Get##Name() const { return field; } \
  int* Get##Name##Ptr() { return &field; }
#define KX_PRW_REAL(Name, field)             \
  double Get##Name() const { return field; } \
  void Set##Name(double value) { field = value; }
#define KX_PRW_INDICES(Name, field)                   \
  const kxIntAry& Get##Name() const { return field; } \
  int Get##Name(int i) const { return field[i]; }     \
  int* Get##Name##Ptr(int i) { return &field[i]; }
#define KX_PRW_REALS(Name, field)                        \
  const kxDoubleAry& Get##Name() const { return field; } \
  double Get##Name(int i) const { return field[i]; }     \
  void Set##Name(int i, double value) { field[i] = value; }
#define KX_PRW_SIZE(Name, field)                 \
  int Get##Name() const { return field.Size(); } \
  void Set##Name(int n) { field.Resize(n); }

// The degree and the inner knots of a B-spline whose knots run from 0 to 1. Knots that single precision can't
// tell apart are written one step apart.
class kxPrwKnot {
 public:
  void Set(int degree, const kxArray<kxKnot>& knots);  // with the two ends, each of multiplicity degree + 1
  void Get(int* degree, kxDoubleAry* knots) const;     // appends each knot as often as its multiplicity says

  kxBool Read(kxPrwFile* file);
  kxBool Write(kxPrwFile* file);
  bool Layout(kxPrwFields& io);
  const char* IsA() const { return "kxPrwKnot"; }

 private:
  void Check() const;

  int degree_ = 0;
  kxIntAry multiplicities_;
  kxDoubleAry values_;
};

// The ends of a curve are the vertices of its edge, and are not in its record.

class kxPrwCvCirc final : public kxPrwCurv {
 public:
  // In place of an index of the normal: it is (start - centre) × (end - centre), or the opposite.
  static constexpr int shortArc = -1;
  static constexpr int longArc = -2;

  kxPrwCvCirc() : kxPrwCurv(kxPrwIsCvCirc) {}
  const char* IsA() const override { return "kxPrwCvCirc"; }

  KX_PRW_INDEX(Cen, centre_)
  KX_PRW_INDEX(ZVec, normal_)
  kxBool GetSt() const { return startsFirst_; }  // whether the arc starts at the edge's first vertex
  void SetSt(kxBool st) { startsFirst_ = st != 0; }

 private:
  bool Layout(kxPrwFields& io) override;

  int centre_ = -1;
  int normal_ = shortArc;
  bool startsFirst_ = false;
};

class kxPrwCvBez3 final : public kxPrwCurv {
 public:
  kxPrwCvBez3() : kxPrwCurv(kxPrwIsCvBez3) {}
  const char* IsA() const override { return "kxPrwCvBez3"; }

  int GetVec(int i) const { return kxAssert(i == 0 || i == 1), tangents_[i]; }  // the derivatives at the ends
  int* GetVecPtr(int i) { return kxAssert(i == 0 || i == 1), &tangents_[i]; }

 private:
  bool Layout(kxPrwFields& io) override;

  int tangents_[2] = {-1, -1};
};

// A composite curve of n nodes: their tangents, and the points and parameters of the n - 2 inner ones.
class kxPrwCvCmp final : public kxPrwCurv {
 public:
  kxPrwCvCmp() : kxPrwCurv(kxPrwIsCvCmp) {}
  const char* IsA() const override { return "kxPrwCvCmp"; }

  void Resize(int n);
  int Size() const { return tangents_.Size(); }
  KX_PRW_INDICES(Pnt, points_)
  KX_PRW_INDICES(Vec, tangents_)
  KX_PRW_REALS(Prm, parameters_)

 private:
  bool Layout(kxPrwFields& io) override;

  kxIntAry points_;
  kxIntAry tangents_;
  kxDoubleAry parameters_;
};

// What B-spline curves and surfaces share: either knots and control points, or compressed data.
template <class Geometry, int directions>
class kxPrwSpline : public Geometry {
 public:
  KX_PRW_INDICES(Pnt, points_)
  KX_PRW_SIZE(PntSize, points_)
  const kxArray<char>& GetCData() const { return compressed_; }
  void SetCData(const kxArray<char>& data) { compressed_ = data; }

 protected:
  using Geometry::Geometry;

  kxPrwKnot knots_[directions];

 private:
  bool Layout(kxPrwFields& io) override;

  kxIntAry points_;
  kxArray<char> compressed_;
};

extern template class kxPrwSpline<kxPrwCurv, 1>;
extern template class kxPrwSpline<kxPrwSurf, 2>;

class kxPrwCvNurbs final : public kxPrwSpline<kxPrwCurv, 1> {
 public:
  kxPrwCvNurbs() : kxPrwSpline(kxPrwIsCvNurbs) {}
  const char* IsA() const override { return "kxPrwCvNurbs"; }

  kxPrwKnot* GetKnt() { return &knots_[0]; }
};

// The control points are listed with u running fastest.
class kxPrwSfNurbs final : public kxPrwSpline<kxPrwSurf, 2> {
 public:
  kxPrwSfNurbs() : kxPrwSpline(kxPrwIsSfNurbs) {}
  const char* IsA() const override { return "kxPrwSfNurbs"; }

  kxPrwKnot* GetUKnt() { return &knots_[0]; }
  kxPrwKnot* GetVKnt() { return &knots_[1]; }
};

// A parallelogram.
class kxPrwSfPlane final : public kxPrwSurf {
 public:
  kxPrwSfPlane() : kxPrwSurf(kxPrwIsSfPlane) {}
  const char* IsA() const override { return "kxPrwSfPlane"; }

  KX_PRW_INDEX(Org, origin_)
  KX_PRW_INDEX(XVec, x_)
  KX_PRW_INDEX(YVec, y_)

 private:
  bool Layout(kxPrwFields& io) override;

  int origin_ = -1;
  int x_ = -1;
  int y_ = -1;
};

// What the surfaces of revolution share: a profile in the plane of X and Z is turned about Z by RevAng.
class kxPrwSfRevol : public kxPrwSurf {
 public:
  static constexpr int turnsInV = 1;         // bits of the flag: u runs along the profile
  static constexpr int profileReversed = 2;  // the profile runs against Z, or from X away from Z

  KX_PRW_INDEX(Org, origin_)
  KX_PRW_INDEX(XVec, x_)
  KX_PRW_INDEX(ZVec, z_)
  KX_PRW_REAL(RevAng, angle_)
  int GetFlag() const { return flag_; }
  void SetFlag(int flag) { flag_ = flag; }

 protected:
  using kxPrwSurf::kxPrwSurf;
  bool Frame(kxPrwFields& io);

  double angle_ = 0;

 private:
  int origin_ = -1;
  int x_ = -1;
  int z_ = -1;
  int flag_ = 0;
};

// The length of XVec is the radius, that of ZVec the height.
class kxPrwSfCylndr final : public kxPrwSfRevol {
 public:
  kxPrwSfCylndr() : kxPrwSfRevol(kxPrwIsSfCylndr) {}
  const char* IsA() const override { return "kxPrwSfCylndr"; }

 private:
  bool Layout(kxPrwFields& io) override;
};

// The length of ZVec is the height.
class kxPrwSfCone final : public kxPrwSfRevol {
 public:
  kxPrwSfCone() : kxPrwSfRevol(kxPrwIsSfCone) {}
  const char* IsA() const override { return "kxPrwSfCone"; }

  KX_PRW_REAL(Rad0, baseRadius_)
  KX_PRW_REAL(Rad1, topRadius_)

 private:
  bool Layout(kxPrwFields& io) override;

  double baseRadius_ = 0;
  double topRadius_ = 0;
};

// The profile is an arc that starts StrAng from X towards Z, and spans EndAng - StrAng.
class kxPrwSfRevArc : public kxPrwSfRevol {
 public:
  KX_PRW_REAL(StrAng, start_)
  KX_PRW_REAL(EndAng, end_)

 protected:
  using kxPrwSfRevol::kxPrwSfRevol;

  double start_ = 0;
  double end_ = 0;
};

// The length of XVec is the radius.
class kxPrwSfSphere final : public kxPrwSfRevArc {
 public:
  kxPrwSfSphere() : kxPrwSfRevArc(kxPrwIsSfSphere) {}
  const char* IsA() const override { return "kxPrwSfSphere"; }

  int GetCen() const { return GetOrg(); }
  int* GetCenPtr() { return GetOrgPtr(); }

 private:
  bool Layout(kxPrwFields& io) override;
};

class kxPrwSfTorus final : public kxPrwSfRevArc {
 public:
  kxPrwSfTorus() : kxPrwSfRevArc(kxPrwIsSfTorus) {}
  const char* IsA() const override { return "kxPrwSfTorus"; }

  KX_PRW_REAL(MajRad, major_)
  KX_PRW_REAL(MinRad, minor_)

 private:
  bool Layout(kxPrwFields& io) override;

  double major_ = 0;
  double minor_ = 0;
};

// A composite surface: the points, tangents and, unless omitted, twists of its nodes with u running fastest,
// and the inner parameters. An extrusion has one row of nodes, and its direction as the only VVec.
class kxPrwSfCmp final : public kxPrwSurf {
 public:
  kxPrwSfCmp() : kxPrwSurf(kxPrwIsSfCmp) {}
  const char* IsA() const override { return "kxPrwSfCmp"; }

  KX_PRW_INDICES(Pnt, points_)
  KX_PRW_INDICES(UVec, uTangents_)
  KX_PRW_INDICES(VVec, vTangents_)
  KX_PRW_INDICES(TVec, twists_)
  KX_PRW_REALS(UPrm, uParameters_)
  KX_PRW_REALS(VPrm, vParameters_)
  KX_PRW_SIZE(PntNum, points_)
  KX_PRW_SIZE(UVecNum, uTangents_)
  KX_PRW_SIZE(VVecNum, vTangents_)
  KX_PRW_SIZE(TVecNum, twists_)
  KX_PRW_SIZE(UPrmNum, uParameters_)
  KX_PRW_SIZE(VPrmNum, vParameters_)

 private:
  bool Layout(kxPrwFields& io) override;

  kxIntAry points_;
  kxIntAry uTangents_;
  kxIntAry vTangents_;
  kxIntAry twists_;
  kxDoubleAry uParameters_;
  kxDoubleAry vParameters_;
};

#undef KX_PRW_INDEX
#undef KX_PRW_REAL
#undef KX_PRW_INDICES
#undef KX_PRW_REALS
#undef KX_PRW_SIZE

// Topology. Edges are known by their two vertices, and faces by the vertices of their loops.

class kxPrwTopo : public kxPrwElem {
 public:
  const kxPrwPtr<kxPrwAttr>& GetAttr() const { return attributes_; }
  void SetAttr(kxPrwPtr<kxPrwAttr> chain) { attributes_ = std::move(chain); }

 protected:
  using kxPrwElem::kxPrwElem;

  kxPrwPtr<kxPrwAttr> attributes_;
};

// A temporary vertex is a twin of another one, its source, and keeps apart edges that have the same ends.
class kxPrwVert final : public kxPrwTopo {
 public:
  static constexpr int noSource = -1;       // in place of the source's index: the vertex is not temporary
  static constexpr int nearestSource = -2;  // the source is the nearer one of its two neighbours

  kxPrwVert() : kxPrwTopo(kxPrwIsVert) {}
  const char* IsA() const override { return "kxPrwVert"; }

  void Set(int index, int source, kxPrwPtr<kxPrwAttr> attributes);
  int GetIdx() const { return index_; }
  int GetTmpIdx() const { return source_; }
  kxBool IsTmp() const { return kxAssert(source_ >= nearestSource), source_ != noSource; }

 private:
  bool Layout(kxPrwFields& io) override;

  int index_ = -1;
  int source_ = noSource;
};

class kxPrwEdge final : public kxPrwTopo {
 public:
  kxPrwEdge() : kxPrwTopo(kxPrwIsEdge) {}
  const char* IsA() const override { return "kxPrwEdge"; }

  int GetIdx(int i) const { return kxAssert(i == 0 || i == 1), ends_[i]; }
  void SetIdx(int i, int index) { kxAssert(i == 0 || i == 1), ends_[i] = index; }
  const kxPrwPtr<kxPrwCurv>& GetCurv() const { return curve_; }  // null: a straight line
  void SetCurv(kxPrwPtr<kxPrwCurv> curve) { curve_ = std::move(curve); }

 private:
  bool Layout(kxPrwFields& io) override;

  int ends_[2] = {-1, -1};
  kxPrwPtr<kxPrwCurv> curve_;
};

class kxPrwFace final : public kxPrwTopo {
 public:
  // What Pln says of a face without a surface record.
  static constexpr int interpolated = 0;
  static constexpr int interpolatedPlane = 1;
  static constexpr int storedPlane = 2;  // it has a surface of its own: the plane of its boundary

  kxPrwFace() : kxPrwTopo(kxPrwIsFace) {}
  ~kxPrwFace() override;
  const char* IsA() const override { return "kxPrwFace"; }

  const kxIntAry& GetIdx() const { return loops_; }  // the outer loop first, and -1 before each other
  void AddIdx(int index) { loops_.Insert(index, -1); }
  void SetIdx(const kxIntAry& loops) { loops_ = loops; }
  kxBool GetNG() const { return isBare_; }  // it has no surface at all
  void SetNG(kxBool ng) { isBare_ = ng != 0; }
  kxBool GetRev() const { return isReversed_; }  // the normal is against that of the surface record
  void SetRev(kxBool rev) { isReversed_ = rev != 0; }
  kxBool GetInf() const { return isInfinite_; }
  void SetInf(kxBool inf) { isInfinite_ = inf != 0; }
  int GetPln() const { return plane_; }
  void SetPln(int pln) { plane_ = pln; }
  const kxPrwPtr<kxPrwSurf>& GetSurf() const { return surface_; }
  void SetSurf(kxPrwPtr<kxPrwSurf> surface) { surface_ = std::move(surface); }
  const kxPrwPtr<kxPrwFace>& GetChLp() const { return nextLoop_; }  // the writer's next record of this face
  void SetChLp(kxPrwPtr<kxPrwFace> next) { nextLoop_ = std::move(next); }

 private:
  bool Layout(kxPrwFields& io) override;

  kxIntAry loops_;
  bool isBare_ = false;
  bool isReversed_ = false;
  bool isInfinite_ = false;
  int plane_ = interpolated;
  kxPrwPtr<kxPrwSurf> surface_;
  kxPrwPtr<kxPrwFace> nextLoop_;
};

class kxPrwShell final : public kxPrwTopo {
 public:
  kxPrwShell() : kxPrwTopo(kxPrwIsShell) {}
  const char* IsA() const override { return "kxPrwShell"; }

  void Set(const kxArray<kxVector>& points, kxPrwPtr<kxPrwAttr> attributes) {
    points_ = points;
    attributes_ = std::move(attributes);
  }
  const kxArray<kxVector>& GetXYZ() const { return points_; }
  const kxVector& GetXYZ(int i) const { return points_[i]; }

 private:
  bool Layout(kxPrwFields& io) override;

  kxArray<kxVector> points_;
};
