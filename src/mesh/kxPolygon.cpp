#include "mesh/kxPolygon.h"

#include "foundation/kxMatrix.h"

kxPolygon::kxPolygon(const kxVector* points, int pointNum, const int* indices, int indexNum,
                     const kxVector* normals, int normalNum, const kxVector* coords, int coordNum,
                     const kxVector* colors, int colorNum, const int* normalIndices, int normalIndexNum,
                     const int* coordIndices, int coordIndexNum, const int* colorIndices, int colorIndexNum,
                     kxBool ccw, kxBool cvx, kxBool fan, kxBool strip)
    : kxIndexed(points, pointNum, indices, indexNum),
      normals_(normals, normalNum, 0),
      coords_(coords, coordNum, 0),
      colors_(colors, colorNum, 0),
      normalIndices_(normalIndices, normalIndexNum, 0),
      coordIndices_(coordIndices, coordIndexNum, 0),
      colorIndices_(colorIndices, colorIndexNum, 0),
      flags_((ccw ? Ccw : 0) | (cvx ? Cvx : 0) | (fan ? Fan : 0) | (strip ? Strip : 0)) {}

kxPolygon::kxPolygon(const kxArray<kxVector>& points, const kxIntAry& indices,
                     const kxArray<kxVector>& normals, const kxArray<kxVector>& coords,
                     const kxArray<kxVector>& colors, const kxIntAry& normalIndices,
                     const kxIntAry& coordIndices, const kxIntAry& colorIndices, kxBool ccw, kxBool cvx,
                     kxBool fan, kxBool strip)
    : kxPolygon(points.Data(), points.Size(), indices.Data(), indices.Size(), normals.Data(), normals.Size(),
                coords.Data(), coords.Size(), colors.Data(), colors.Size(), normalIndices.Data(),
                normalIndices.Size(), coordIndices.Data(), coordIndices.Size(), colorIndices.Data(),
                colorIndices.Size(), ccw, cvx, fan, strip) {}

kxPolygon::kxPolygon(const kxArray<kxVector>& points, const kxIntAry& indices,
                     const kxArray<kxVector>& normals, const kxArray<kxVector>& coords,
                     const kxArray<kxVector>& colors, kxBool ccw, kxBool cvx, kxBool fan, kxBool strip)
    : kxPolygon(points, indices, normals, coords, colors, {}, {}, {}, ccw, cvx, fan, strip) {}

kxPolygon::kxPolygon(const kxArray<kxVector>& points, const kxIntAry& indices,
                     const kxArray<kxVector>& normals, const kxArray<kxVector>& coords,
                     const kxIntAry& normalIndices, const kxIntAry& coordIndices, kxBool ccw, kxBool cvx,
                     kxBool fan, kxBool strip)
    : kxPolygon(points, indices, normals, coords, {}, normalIndices, coordIndices, {}, ccw, cvx, fan, strip) {
}

kxPolygon::kxPolygon(const kxArray<kxVector>& points, const kxIntAry& indices,
                     const kxArray<kxVector>& normals, const kxArray<kxVector>& coords, kxBool ccw,
                     kxBool cvx, kxBool fan, kxBool strip)
    : kxPolygon(points, indices, normals, coords, {}, {}, {}, {}, ccw, cvx, fan, strip) {}

kxPolygon::kxPolygon(const kxArray<kxVector>& points, const kxIntAry& indices,
                     const kxArray<kxVector>& normals, kxBool ccw, kxBool cvx, kxBool fan, kxBool strip)
    : kxPolygon(points, indices, normals, {}, {}, {}, {}, {}, ccw, cvx, fan, strip) {}

kxPolygon::kxPolygon(const kxArray<kxVector>& points, const kxIntAry& indices, kxBool ccw, kxBool cvx,
                     kxBool fan, kxBool strip)
    : kxPolygon(points, indices, {}, {}, {}, {}, {}, {}, ccw, cvx, fan, strip) {}

kxPolygon& kxPolygon::Clear() {
  const int flags = flags_;
  *this = kxPolygon();
  flags_ = flags;
  return *this;
}

kxPolygon kxPolygon::Copy() const {
  kxPolygon copy(points_, indices_, normals_, coords_, colors_, normalIndices_, coordIndices_, colorIndices_,
                 kxFalse, kxFalse, kxFalse, kxFalse);
  copy.flags_ = flags_;
  copy.segments_ = segments_.Copy();
  if (kxIsObject<kxCache>(cache_)) copy.cache_ = cache_->Copy();
  return copy;
}

void kxPolygon::ChkAppend() const {
  kxAssert(!kxIsObject<kxCache>(cache_));
  kxAssert((PntSize() == 0) == (IdxSize() == 0));
  const auto chkValues = [this](const kxArray<kxVector>& values, const kxIntAry& valueIndices) {
    const bool perPoint = valueIndices.Size() == 0 && (values.Size() == 0 || values.Size() == PntSize());
    kxAssert(perPoint || (valueIndices.Size() > 0 && valueIndices.Size() == IdxSize()));
    ChkIndices(valueIndices, values.Size(), -4);
  };
  chkValues(normals_, normalIndices_);
  chkValues(coords_, coordIndices_);
  chkValues(colors_, colorIndices_);
}

kxPolygon& kxPolygon::Append(const kxPolygon& other) {
  if (&other == this) return Append(kxPolygon(other));
  ChkAppend();
  other.ChkAppend();
  ChkIndices(other.indices_, other.PntSize(), -4);
  const int runs = Fan | Strip;
  const bool joinable = TstCcw() == other.TstCcw() && (TstCvx() || !(other.flags_ & runs)) &&
                        (other.TstCvx() || !(flags_ & runs));
  const bool sameValues =
      !NormSize() == !other.NormSize() && !CrdSize() == !other.CrdSize() && !ColSize() == !other.ColSize();
  if (!joinable || (PntSize() && other.PntSize() && !sameValues)) kxErrInvPolygon().Throw(__FILE__, __LINE__);

  if (!other.TstCvx()) ClrCvx();
  flags_ |= other.flags_ & (Err | Fan | Strip);

  // Values for each point stay so only if both meshes have them; otherwise the result is indexed.
  const auto addValues = [&](kxArray<kxVector>& values, kxIntAry& valueIndices,
                             const kxArray<kxVector>& added, const kxIntAry& addedIndices) {
    if (valueIndices.Size() || addedIndices.Size()) {
      if (!valueIndices.Size()) valueIndices = indices_.Copy();
      AddIndices(valueIndices, addedIndices.Size() ? addedIndices : other.indices_, values.Size());
    }
    Add(values, added);
  };
  addValues(normals_, normalIndices_, other.normals_, other.normalIndices_);
  addValues(coords_, coordIndices_, other.coords_, other.coordIndices_);
  addValues(colors_, colorIndices_, other.colors_, other.colorIndices_);
  AddIndices(indices_, other.indices_, PntSize());
  return AddPnt(other.points_);
}

kxPolygon& kxPolygon::Trans(const kxMatrix& m) {
  for (kxVector& point : points_) point *= m;
  for (kxVector& normal : normals_) normal %= m;
  return *this;
}
