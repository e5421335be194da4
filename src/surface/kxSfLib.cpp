#include "surface/kxSfLib.h"

#include "mesh/kxPolygon.h"
#include "surface/kxBound.h"
#include "surface/kxSurface.h"

kxSurface kxSfLib::Compo(int, int, const double*, const double*, const kxVector*, double) { kxNoModule(); }
kxSurface kxSfLib::Compo(int, int, const kxArray<kxVector>&, const kxArray<kxVector>&,
                         const kxArray<kxVector>&, const kxArray<kxVector>&, const kxArray<kxVector>&,
                         const kxArray<kxVector>&, double) {
  kxNoModule();
}
kxSurface kxSfLib::Compo(const kxDoubleAry&, const kxDoubleAry&, const kxArray<kxVector>&,
                         const kxArray<kxVector>&, const kxArray<kxVector>&, const kxArray<kxVector>&,
                         const kxArray<kxVector>&, const kxArray<kxVector>&, double) {
  kxNoModule();
}
kxSurface kxSfLib::Compo(const kxDoubleAry&, const kxDoubleAry&, const kxArray<kxVector>&,
                         const kxArray<kxVector>&, const kxArray<kxVector>&, const kxArray<kxVector>&,
                         double) {
  kxNoModule();
}
kxSurface kxSfLib::Revol(const kxCurve&, const kxVector&, const kxVector&, const kxDoubleAry&, double) {
  kxNoModule();
}
kxSurface kxSfLib::Nurbs(const kxBound&) { kxNoModule(); }
kxSurface kxSfLib::Nurbs(int, int, int, int, const double*, const double*, const kxVector*, double) {
  kxNoModule();
}
kxPolygon kxSfLib::Polygon(const kxArray<kxBound>&, const kxSurface&, kxTriType, kxTsType, kxBool, int,
                           double) {
  kxNoModule();
}
kxPolygon kxSfLib::Polygon(const kxBound&, const kxSurface&, kxTriType, kxTsType, kxBool, int, double) {
  kxNoModule();
}
kxArray<kxBound> kxSfLib::ProjBnd(const kxArray<kxBound>&, const kxSurface&, kxTsType, int, double) {
  kxNoModule();
}
kxBound kxSfLib::ProjBnd(const kxBound&, const kxSurface&, kxTsType, int, double) { kxNoModule(); }
char* kxSfLib::CompNurbs(const kxSurface&, int*) { kxNoModule(); }
kxSurface kxSfLib::UncompNurbs(const char*, int) { kxNoModule(); }
