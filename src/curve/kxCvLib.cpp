#include "curve/kxCvLib.h"

#include "curve/kxCurve.h"

kxCurve kxCvLib::Compo(int, const double*, const kxVector*, double, double) { kxNoModule(); }

kxCurve kxCvLib::Compo(int, const kxArray<kxVector>&, const kxArray<kxVector>&, const kxArray<kxVector>&,
                       double, double) {
  kxNoModule();
}

kxCurve kxCvLib::Compo(const kxDoubleAry&, const kxArray<kxVector>&, const kxArray<kxVector>&,
                       const kxArray<kxVector>&, double, double) {
  kxNoModule();
}

kxCurve kxCvLib::Compo(const kxDoubleAry&, const kxArray<kxVector>&, const kxArray<kxVector>&, double,
                       double) {
  kxNoModule();
}

kxCurve kxCvLib::Circ(const kxVector&, const kxVector&, const kxVector&, const kxDoubleAry&, double, double) {
  kxNoModule();
}

kxCurve kxCvLib::Nurbs(int, int, const double*, const kxVector*, double, double) { kxNoModule(); }
char* kxCvLib::CompNurbs(const kxCurve&, int*) { kxNoModule(); }
kxCurve kxCvLib::UncompNurbs(const char*, int) { kxNoModule(); }
