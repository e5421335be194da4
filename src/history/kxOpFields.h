// The kinds of fields that operation records have, and what the table of operations (kxOpTable.h) is written
// with.
#pragma once

#include "element/kxElem.h"

class kxAtData;
class kxCurve;
class kxMatrix;
class kxPoint;
class kxSurface;
class kxVector;

// What a record keeps of an argument that it cannot simply copy (kxOpData.h).
template <class T>
class kxOpCopy;  // an own copy of a geometry handle
class kxOpAttr;
class kxOpName;
class kxOpMaxima;

namespace kxField {

template <class Argument, class Stored = Argument>
struct Value {
  using Arg = Argument;
  using Store = Stored;
};

// IDs of elements. With orNone, 0 stands for no element.
template <kxElType type, bool orNone = false>
struct ID : Value<int> {
  static constexpr kxElType elType = type;
  static constexpr bool mayBeNone = orNone;
};
struct Vx : ID<kxElVertex> {};
struct Hf : ID<kxElHalf> {};
struct Ed : ID<kxElEdge> {};
struct Lp : ID<kxElLoop> {};
struct Fc : ID<kxElFace> {};
struct Shl : ID<kxElShell> {};
struct Grp : ID<kxElGroup> {};
struct NextShl : ID<kxElShell, true> {};
struct NextGrp : ID<kxElGroup, true> {};
struct Pt : ID<kxElPoint> {};
struct Cv : ID<kxElCurve> {};
struct Sf : ID<kxElSurface> {};
struct Pd : ID<kxElPtData, true> {};
struct Cd : ID<kxElCvData, true> {};
struct Sd : ID<kxElSfData, true> {};
struct Cs : ID<kxElCvSeq> {};
struct Ss : ID<kxElSfSet> {};
struct Elem : Value<int> {};  // of the type that the next field names

struct ElType : Value<kxElType> {};
struct CsType : Value<kxCsType> {};
struct SsType : Value<kxSsType> {};
struct Flag : Value<kxBool> {};
struct Int : Value<int> {};
struct Double : Value<double> {};
struct Factor : Value<double> {};  // finite and not zero
struct Vector : Value<const kxVector&, kxVector> {};
struct Matrix : Value<const kxMatrix&, kxMatrix> {};
struct Point : Value<kxPoint*, kxOpCopy<kxPoint>> {};
struct Curve : Value<kxCurve*, kxOpCopy<kxCurve>> {};
struct Surface : Value<kxSurface*, kxOpCopy<kxSurface>> {};
struct Attr : Value<kxAtData*, kxOpAttr> {};
struct Name : Value<const char*, kxOpName> {};     // of an attribute, at most 15 characters
struct Maxima : Value<int* const, kxOpMaxima> {};  // the two tables of kxMaxIDs

}  // namespace kxField

// Applies a macro M(Kind, name) to each field, separated by S().
#define KX_FIELDS(M, S, ...) __VA_OPT__(KX_FIELDS1(M, S, __VA_ARGS__))
#define KX_FIELDS1(M, S, field, ...) M field __VA_OPT__(S() KX_FIELDS2(M, S, __VA_ARGS__))
#define KX_FIELDS2(M, S, field, ...) M field __VA_OPT__(S() KX_FIELDS3(M, S, __VA_ARGS__))
#define KX_FIELDS3(M, S, field, ...) M field __VA_OPT__(S() KX_FIELDS4(M, S, __VA_ARGS__))
#define KX_FIELDS4(M, S, field, ...) M field __VA_OPT__(S() KX_FIELDS5(M, S, __VA_ARGS__))
#define KX_FIELDS5(M, S, field, ...) M field __VA_OPT__(S() KX_FIELDS6(M, S, __VA_ARGS__))
#define KX_FIELDS6(M, S, field, ...) M field __VA_OPT__(S() KX_FIELDS7(M, S, __VA_ARGS__))
#define KX_FIELDS7(M, S, field) M field

#define KX_COMMA() ,
#define KX_NOTHING()
#define KX_FIELD_PARAM(Kind, name) kxField::Kind::Arg name
#define KX_FIELD_NAME(Kind, name) name

// The fields as a parameter list, and as arguments.
#define KX_PARAMS(...) KX_FIELDS(KX_FIELD_PARAM, KX_COMMA, __VA_ARGS__)
#define KX_NAMES(...) KX_FIELDS(KX_FIELD_NAME, KX_COMMA, __VA_ARGS__)
