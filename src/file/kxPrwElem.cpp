// The bytes of the records, in the fields of kxPrwFile.h. [bit: x] is there when the bit is set in the flags.
//
//   Attr     u8 class  16 × u8 name  bytes
//   Shell    vectors  attrs
//   Vert     u8 flags  Crd  [0x10: Crd source]  [0x04: attrs]
//   Edge     u8 flags  Crd  Crd  [0x02: u8 type  curve  [0x08: u32 id]]  [0x04: attrs]
//   Face     u8 flags  list  [0x02: u8 type  surface  [0x08: u32 id]]  [0x04: attrs]
//
//   curve    1 reference  u32 id  u8 mode  3 × Flt
//            2 circle     u8 flags  Crd centre  [0x02: Vec normal]
//            3 Bezier     Vec  Vec
//            4 composite  list points  list tangents  reals
//            5 B-spline   u8 1  knots  list  |  u8 0  bytes
//   surface  1 reference  u32 id  u8 mode  3 × Flt
//            2 plane      Crd  Vec  Vec
//            3 sphere     frame  Flt angle  Flt start  Flt end
//            4 cylinder   frame  Flt angle
//            5 cone       frame  Flt angle  Flt radius  Flt radius
//            6 torus      frame  Flt major  Flt minor  Flt angle  Flt start  Flt end
//            7 composite  u8 0  reals u  reals v  list points  list du  list dv  list twists
//                       | u8 1  reals u  list points  list du  Vec direction
//            8 B-spline   u8 1  knots  knots  list  |  u8 0  bytes
//   frame    u8 flag  Crd origin  Vec x  Vec z
//   knots    u8 degree  u16 n  n × u8 multiplicity  n × Flt
//
// A layout first works out its flags from the fields, then moves them, then goes by them: so it reads what it
// writes.
#include "file/kxPrwElem.h"

#include <algorithm>
#include <cmath>

#include "file/kxPrwFile.h"

namespace {

// The flags that vertices, edges and faces share.
constexpr int hasGeometry = 0x02;
constexpr int hasAttributes = 0x04;
constexpr int hasId = 0x08;

constexpr int Bit(bool isSet, int bit) { return isSet ? bit : 0; }

int GeometryFlags(const kxPrwGeom* geometry) {
  return geometry ? hasGeometry | Bit(geometry->GetId() >= 0, hasId) : 0;
}

void Share(kxPrwFile& file, const kxPrwPtr<kxPrwCurv>& curve) { file.AddRefCv(curve); }
void Share(kxPrwFile& file, const kxPrwPtr<kxPrwSurf>& surface) { file.AddRefSf(surface); }
void FindShared(const kxPrwFile& file, int id, kxPrwPtr<kxPrwCurv>& curve) { curve = file.GetRefCv(id); }
void FindShared(const kxPrwFile& file, int id, kxPrwPtr<kxPrwSurf>& surface) { surface = file.GetRefSf(id); }

// The curve of an edge or the surface of a face.
template <class Geometry>
bool MoveGeometry(kxPrwFields& io, int flags, kxPrwPtr<Geometry>& geometry) {
  kxAssert(!(flags & hasId) || (flags & hasGeometry));
  if (!(flags & hasGeometry)) return true;
  kxPrwElType type = geometry ? geometry->GetType() : kxPrwNone;
  if (!io.Type(type, Geometry::family)) return false;
  if (io.IsReading()) {
    geometry = static_cast<Geometry*>(io.File().ReadElem(type).Data());
    if (!geometry) return false;
  } else if (!geometry->Write(&io.File())) {
    return false;
  }
  if (!(flags & hasId)) return true;

  kxAssert(type != Geometry::reference);  // it could name itself
  int id = geometry->GetId();
  if (!io.U4(id)) return false;
  geometry->SetId(id);
  if (io.IsReading()) Share(io.File(), geometry);
  return true;
}

// Increasing values between 0 and 1 that still are so in single precision: one that falls on its neighbour or
// on an end moves to the next single.
kxDoubleAry KeptApart(const kxDoubleAry& values) {
  kxDoubleAry singles = values.Copy();
  float bound = 0;
  for (double& value : singles)
    value = bound = std::max(static_cast<float>(value), std::nextafter(bound, 2.f));
  bound = 1;
  for (int i = singles.Size(); i-- > 0;)
    singles[i] = bound = std::min(static_cast<float>(singles[i]), std::nextafter(bound, 0.f));
  return singles;
}

bool WritesSingles(const kxPrwFields& io) { return !io.IsReading() && io.File().GetFloatWidth() == 4; }

// The inner knots of a composite curve or surface.
bool MoveParameters(kxPrwFields& io, kxDoubleAry& values) {
  return WritesSingles(io) ? io.File().WriteFlt(KeptApart(values)) : io.Flt(values);
}

// Lets go of a chain link by link; each link doing so for the next would take a stack as deep as the chain.
template <class Link>
void Unchain(kxPrwPtr<Link>& first, kxPrwPtr<Link> Link::*next) {
  while (first && first->GetCnt() == 1) first = kxPrwPtr<Link>(std::move(first.Data()->*next));
}

template <class Record>
kxPrwPtr<kxPrwElem> New() {
  return kxPrwNew<Record>().Elem();
}

}  // namespace

kxPrwPtr<kxPrwElem> kxPrwElem::Create(kxPrwElType type) {
  // clang-format off
  switch (type) {
    case kxPrwIsAttr:     return New<kxPrwAttr>();
    case kxPrwIsVert:     return New<kxPrwVert>();
    case kxPrwIsEdge:     return New<kxPrwEdge>();
    case kxPrwIsFace:     return New<kxPrwFace>();
    case kxPrwIsShell:    return New<kxPrwShell>();
    case kxPrwIsCvRef:    return New<kxPrwCvRef>();
    case kxPrwIsCvCirc:   return New<kxPrwCvCirc>();
    case kxPrwIsCvBez3:   return New<kxPrwCvBez3>();
    case kxPrwIsCvCmp:    return New<kxPrwCvCmp>();
    case kxPrwIsCvNurbs:  return New<kxPrwCvNurbs>();
    case kxPrwIsSfRef:    return New<kxPrwSfRef>();
    case kxPrwIsSfPlane:  return New<kxPrwSfPlane>();
    case kxPrwIsSfSphere: return New<kxPrwSfSphere>();
    case kxPrwIsSfCylndr: return New<kxPrwSfCylndr>();
    case kxPrwIsSfCone:   return New<kxPrwSfCone>();
    case kxPrwIsSfTorus:  return New<kxPrwSfTorus>();
    case kxPrwIsSfCmp:    return New<kxPrwSfCmp>();
    case kxPrwIsSfNurbs:  return New<kxPrwSfNurbs>();
    default:              return nullptr;
  }
  // clang-format on
}

kxBool kxPrwElem::Read(kxPrwFile* file) {
  if (!file) return kxFalse;
  kxPrwFields io = kxPrwFields::From(*file);
  return Layout(io);
}

kxBool kxPrwElem::Write(kxPrwFile* file) {
  if (!file) return kxFalse;
  kxPrwFields io = kxPrwFields::To(*file);
  return Layout(io);
}

// Attributes and topology.

kxPrwAttr::~kxPrwAttr() { Unchain(next_, &kxPrwAttr::next_); }

bool kxPrwAttr::Layout(kxPrwFields& io) {
  return io.U1(klass_) && io.Chars(name_, sizeof name_) && io.Bytes(data_);
}

bool kxPrwShell::Layout(kxPrwFields& io) { return io.Flt(points_) && io.Attr(attributes_); }

void kxPrwVert::Set(int index, int source, kxPrwPtr<kxPrwAttr> attributes) {
  kxAssert(index >= 0 && source >= noSource);
  index_ = index;
  source_ = source;
  attributes_ = std::move(attributes);
}

bool kxPrwVert::Layout(kxPrwFields& io) {
  constexpr int hasNearestSource = 0x08, hasSource = 0x10;
  kxAssert(source_ >= noSource);
  int flags = Bit(attributes_, hasAttributes) | Bit(source_ != noSource, hasSource);
  if (!io.U1(flags)) return false;
  const int kind = flags & ~hasAttributes;
  kxAssert(kind == 0 || kind == hasNearestSource || kind == hasSource);
  if (kind == hasNearestSource) source_ = nearestSource;
  return io.Crd(index_) && (kind != hasSource || io.Crd(source_)) &&
         (!(flags & hasAttributes) || io.Attr(attributes_));
}

bool kxPrwEdge::Layout(kxPrwFields& io) {
  kxAssert(!io.IsReading() || !curve_);
  int flags = GeometryFlags(curve_) | Bit(attributes_, hasAttributes);
  if (!io.U1(flags)) return false;
  kxAssert(!(flags & ~(hasGeometry | hasId | hasAttributes)));
  return io.Crd(ends_[0], ends_[1]) && MoveGeometry(io, flags, curve_) &&
         (!(flags & hasAttributes) || io.Attr(attributes_));
}

kxPrwFace::~kxPrwFace() { Unchain(nextLoop_, &kxPrwFace::nextLoop_); }

bool kxPrwFace::Layout(kxPrwFields& io) {
  constexpr int bare = 0x01, reversed = 0x10, infinite = 0x20, onStoredPlane = 0x40, flat = 0x80;
  kxAssert(!io.IsReading() || !surface_);
  int flags = GeometryFlags(surface_) | Bit(attributes_, hasAttributes) | Bit(isBare_, bare) |
              Bit(isReversed_, reversed) | Bit(isInfinite_, infinite) |
              Bit(plane_ == storedPlane, onStoredPlane) | Bit(plane_ == interpolatedPlane, flat);
  if (!io.U1(flags)) return false;
  if (io.IsReading()) {
    isBare_ = flags & bare;
    isReversed_ = flags & reversed;
    isInfinite_ = flags & infinite;
    plane_ = flags & flat ? interpolatedPlane : flags & onStoredPlane ? storedPlane : interpolated;
    nextLoop_ = nullptr;
  }
  return io.Crd(loops_) && MoveGeometry(io, flags, surface_) &&
         (!(flags & hasAttributes) || io.Attr(attributes_));
}

// References.

template <class Geometry>
void kxPrwRef<Geometry>::SetRef(kxPrwPtr<Geometry> master, int mode, const kxVector& move) {
  kxAssert(!master_ && mode_ == -1 && mode <= 255);
  master_ = std::move(master);
  mode_ = mode;
  move_ = move;
}

template <class Geometry>
void kxPrwRef<Geometry>::SetRefLate(kxPrwFile* file) {
  kxAssert(file && !master_);
  FindShared(*file, masterId_, master_);
  kxAssert(master_ != nullptr);
  masterId_ = -1;
}

template <class Geometry>
bool kxPrwRef<Geometry>::Layout(kxPrwFields& io) {
  if (!io.IsReading() && !master_) return false;
  kxAssert(io.IsReading() ? !master_ : master_->GetId() >= 0);
  int id = master_ ? master_->GetId() : -1;
  return io.U4(io.IsReading() ? masterId_ : id) && io.U1(mode_) && io.Flt(move_);
}

template class kxPrwRef<kxPrwCurv>;
template class kxPrwRef<kxPrwSurf>;

// B-splines.

void kxPrwKnot::Check() const {
  kxAssert(degree_ >= 1 && degree_ <= 255 && values_.Size() <= 65535);
  for (const int multiplicity : multiplicities_) kxAssert(multiplicity >= 1 && multiplicity <= degree_);
  double previous = 0;
  for (const double value : values_) kxAssert(value > std::exchange(previous, value) && value < 1);
}

void kxPrwKnot::Set(int degree, const kxArray<kxKnot>& knots) {
  const int inner = knots.Size() - 2;
  kxAssert(inner >= 0 && knots.Size() <= 65535);
  const kxKnot &first = knots[0], &last = knots[inner + 1];
  kxAssert(first.Val() == 0 && last.Val() == 1 && first.Mul_() - 1 == degree && last.Mul_() - 1 == degree);
  degree_ = degree;
  multiplicities_ = kxIntAry(inner);
  values_ = kxDoubleAry(inner);
  for (int i = 0; i < inner; ++i) {
    multiplicities_[i] = knots[i + 1].Mul_();
    values_[i] = knots[i + 1].Val();
  }
  Check();
}

void kxPrwKnot::Get(int* degree, kxDoubleAry* knots) const {
  kxAssert(degree && knots);
  Check();
  int count = 2 * (degree_ + 1);
  for (const int multiplicity : multiplicities_) count += multiplicity;
  const int start = knots->Resize(knots->Size() + count);
  double* next = std::fill_n(knots->Data() + start, degree_ + 1, 0.0);
  for (int i = 0; i < values_.Size(); ++i) next = std::fill_n(next, multiplicities_[i], values_[i]);
  std::fill_n(next, degree_ + 1, 1.0);
  *degree = degree_;
}

bool kxPrwKnot::Layout(kxPrwFields& io) {
  if (!io.IsReading()) Check();
  int n = values_.Size();
  if (!io.U1(degree_) || !io.U2(n)) return false;
  multiplicities_.Resize(n);
  for (int& multiplicity : multiplicities_)
    if (!io.U1(multiplicity)) return false;
  values_.Resize(n);
  for (double& value : WritesSingles(io) ? KeptApart(values_) : values_)
    if (!io.Flt(value)) return false;
  if (io.IsReading()) Check();
  return true;
}

kxBool kxPrwKnot::Read(kxPrwFile* file) {
  if (!file) return kxFalse;
  kxPrwFields io = kxPrwFields::From(*file);
  return Layout(io);
}

kxBool kxPrwKnot::Write(kxPrwFile* file) {
  if (!file) return kxFalse;
  kxPrwFields io = kxPrwFields::To(*file);
  return Layout(io);
}

template <class Geometry, int directions>
bool kxPrwSpline<Geometry, directions>::Layout(kxPrwFields& io) {
  constexpr int compressed = 0, plain = 1;
  int form = compressed_.Size() ? compressed : plain;
  kxAssert(io.IsReading() || (form == plain) == (points_.Size() > 0));
  if (!io.U1(form)) return false;
  if (form == compressed) return io.Bytes(compressed_);
  kxAssert(form == plain);
  for (kxPrwKnot& knots : knots_)
    if (!knots.Layout(io)) return false;
  return io.Crd(points_);
}

template class kxPrwSpline<kxPrwCurv, 1>;
template class kxPrwSpline<kxPrwSurf, 2>;

// The other curves.

bool kxPrwCvCirc::Layout(kxPrwFields& io) {
  constexpr int hasNormal = 0x02, startsFirst = 0x08, isLong = 0x10;
  int flags = Bit(normal_ >= 0, hasNormal) | Bit(normal_ == longArc, isLong) | Bit(startsFirst_, startsFirst);
  if (!io.U1(flags)) return false;
  const int kind = flags & ~startsFirst;
  kxAssert(kind == 0 || kind == hasNormal || kind == isLong);
  startsFirst_ = flags & startsFirst;
  if (kind != hasNormal) normal_ = kind == isLong ? longArc : shortArc;
  return io.Crd(centre_) && (kind != hasNormal || io.Crd(normal_));
}

bool kxPrwCvBez3::Layout(kxPrwFields& io) { return io.Crd(tangents_[0], tangents_[1]); }

void kxPrwCvCmp::Resize(int n) {
  kxAssert(n >= 2);
  points_.Resize(n - 2);
  tangents_.Resize(n);
  parameters_.Resize(n - 2);
}

bool kxPrwCvCmp::Layout(kxPrwFields& io) {
  return io.Crd(points_, tangents_) && MoveParameters(io, parameters_);
}

// The other surfaces.

bool kxPrwSfPlane::Layout(kxPrwFields& io) { return io.Crd(origin_, x_, y_); }

bool kxPrwSfRevol::Frame(kxPrwFields& io) {
  if (!io.U1(flag_)) return false;
  kxAssert(!(flag_ & ~(turnsInV | profileReversed)));
  return io.Crd(origin_, x_, z_);
}

bool kxPrwSfCylndr::Layout(kxPrwFields& io) { return Frame(io) && io.Flt(angle_); }
bool kxPrwSfCone::Layout(kxPrwFields& io) { return Frame(io) && io.Flt(angle_, baseRadius_, topRadius_); }
bool kxPrwSfSphere::Layout(kxPrwFields& io) { return Frame(io) && io.Flt(angle_, start_, end_); }
bool kxPrwSfTorus::Layout(kxPrwFields& io) {
  return Frame(io) && io.Flt(major_, minor_, angle_, start_, end_);
}

bool kxPrwSfCmp::Layout(kxPrwFields& io) {
  constexpr int grid = 0, extrusion = 1;
  int form = vTangents_.Size() < 4 ? extrusion : grid;
  if (!io.IsReading()) {
    kxAssert(form == grid ? points_.Size() >= 4 && uTangents_.Size() >= 4
                          : vTangents_.Size() == 1 && !vParameters_.Size() && !twists_.Size());
  }
  if (!io.U1(form)) return false;
  kxAssert(form == grid || form == extrusion);
  if (!MoveParameters(io, uParameters_)) return false;
  if (form == grid)
    return MoveParameters(io, vParameters_) && io.Crd(points_, uTangents_, vTangents_, twists_);
  vTangents_.Resize(1);
  return io.Crd(points_, uTangents_, vTangents_[0]);
}
