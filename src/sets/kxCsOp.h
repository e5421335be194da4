// Operations on whole geometry sets: curve sets (wire shells) and surface sets (shells of faces). This is how
// a host turns its own curves and surfaces into a solid.
//
// They work in the current model, through the current Euler operators. Input is checked before anything is
// built. A tolerance below Eps1, or one that is no number, counts as Eps1.
#pragma once

#include "element/kxWorld.h"
#include "foundation/kxList.h"

class kxCurve;
class kxCvData;
class kxCvSeq;
class kxSfSet;
class kxSurface;

// What a class doesn't implement raises kxErrNoModule.
class kxCsOp {
 public:
  virtual ~kxCsOp() = default;

  // Wires from the sides of the bounds, one set for each connected part. Ends that meet within the tolerance
  // become one vertex; doubled edges stay doubled. A negative tolerance is that share of the diagonal of the
  // sides' box. Straight sides give Auto edges, the others share their data with the edge unless a gap has to
  // be closed. made, when given, receives for each side the curve of its edge, null when it is too short for
  // one. An empty first bound gives nothing, whatever follows. The time grows with the number of sides for
  // a net of closed bounds; for one of open bounds, which close large loops, up to its square.
  //
  // Raises kxErrInvBound for sides that don't follow each other, kxErrInvCsType for curves that a set of this
  // type doesn't take.
  virtual kxArray<kxCvSeq*> Generate(const kxArray<kxBound>& bounds, double tol, kxCsType type,
                                     kxArray<kxCurve*>* made);
  virtual void Delete(kxCvSeq* set);                                           // with its shell
  virtual kxCurve ApxCv(const kxCurve& curve, double tol, kxBool plainNodes);  // as kxSsOp::ApxCv
};

class kxCsOp0 : public kxCsOp {
 public:
  kxArray<kxCvSeq*> Generate(const kxArray<kxBound>& bounds, double tol, kxCsType type,
                             kxArray<kxCurve*>* made) override;
  void Delete(kxCvSeq* set) override;

 protected:
  // Joins the vertices of wire shells that lie within the tolerance of each other, or within the model's;
  // with a name, those nearby whose attributes of that name agree. Returns the shells that are left.
  kxArray<kxShell*> GlueWrShl(const kxArray<kxShell*>& shells, double tol, const char* attrName);
};

class kxCsOp1 : public kxCsOp0 {
 public:
  kxCurve ApxCv(const kxCurve& curve, double tol, kxBool plainNodes) override;  // by the level-1 kxSsOp
};

class kxSsOp {
 public:
  virtual ~kxSsOp() = default;

  // Shells with one face for each outer bound. faceOf[i] is -1 for an outer bound, or the index of the outer
  // bound in which bound i is a hole; a hole runs against its outer bound, and nobody checks that it lies
  // inside. surfaces is empty or has an entry for each bound: a composite or B-spline surface, or an empty
  // one for a face that is interpolated from its boundary. made, when given, receives for each bound the
  // surface of its face, or null; made[i]->SfFc() finds that face, as the shell has them in another order.
  // The two unnamed flags are not read.
  //
  // The tolerance is the widest gap between the ends of sides, not the one that exchange files bring. New
  // faces meet those of a part from a model file within 0.001, and are refused with 0. Give the model a wider
  // one first, by ChgTol, or round faces without surface come out too flat.
  //
  // With sewShared and two faces or more, faces are sewn along every curve that exactly two sides use in
  // opposite senses. Such sides are handles over the same data: straight sides and equal curves with data of
  // their own are not sewn, and no face is turned over. A face that is made alone isn't sewn to itself: make
  // a ball or a ring of two halves. The time grows with the number of faces; in a set of type kxSsBezier,
  // with that number times the length of the open rim.
  //
  // Raises kxErrInvBound for a bound with a gap, kxErrInvSsType for curves and surfaces that a set of this
  // type doesn't take.
  virtual kxArray<kxSfSet*> Generate(const kxArray<kxBound>& bounds, const kxIntAry& faceOf,
                                     const kxArray<kxSurface>& surfaces, double tol, kxSsType type, kxBool,
                                     kxArray<kxSurface*>* made, kxBool, kxBool sewShared);
  virtual void Delete(kxSfSet* set);  // with its shell

  // Gives the face of a composite surface a simpler one within the tolerance: flat, of revolution, or over
  // fewer knots; with divide, cut down to the part that the face uses. Do that before plates of one hull are
  // moved alone: each takes its whole surface along. Edges and vertices stay where they are. True when the
  // surface was exchanged, which may happen on every call: errors add up, so never loop on it.
  virtual kxBool ApxSf(kxSurface* surface, double tol, kxBool plainNodes, kxBool, kxBool divide);
  // For a composite curve a line (within Tol1) or one over fewer knots (within the tolerance); else a copy.
  // With plainNodes the new pieces take their shape from the nodes that are kept; without, they are also
  // fitted through the points midway. Distances are checked at samples.
  virtual kxCurve ApxCv(const kxCurve& curve, double tol, kxBool plainNodes);
};

class kxSsOp0 : public kxSsOp {
 public:
  kxArray<kxSfSet*> Generate(const kxArray<kxBound>& bounds, const kxIntAry& faceOf,
                             const kxArray<kxSurface>& surfaces, double tol, kxSsType type, kxBool,
                             kxArray<kxSurface*>* made, kxBool, kxBool sewShared) override;
  void Delete(kxSfSet* set) override;

 protected:
  // The side that an edge was made from, by the edge's ID. Closing a gap gives an edge new data, by which its
  // partner could no longer be found.
  struct Side {
    const kxCvData* data;
    bool isReversed;
  };
  using Sides = kxMap<int, Side>;

  // One shell for each face; faces receives the face of each bound, null for holes and for empty ones.
  kxArray<kxShell*> GenBndShl(const kxArray<kxBound>& bounds, const kxIntAry& faceOf,
                              const kxArray<kxSurface>& surfaces, double tol, kxSsType type,
                              kxArray<kxFace*>& faces, Sides* sides = nullptr);
  // Sews shells along rim edges over the same curve data, that of sides when given, and returns those that
  // are left; the first always is. Only the mode shared finds partners. isCrowded tells that a curve stayed
  // open because more than two rim edges use it.
  kxArray<kxShell*> GlueSfShl(const kxArray<kxShell*>& shells, double tol, kxBool firstMode,
                              kxBool secondMode, kxBool shared, kxBool, const char* attrName, kxBool* cleared,
                              kxBool* isCrowded, const Sides* sides = nullptr);
  // Zips each pair of open halves into one edge, and returns the shells of shellIds that are left. Shells
  // that split off are added to them.
  kxArray<kxShell*> GlueHfPair(kxArray<kxHalf*>& first, kxArray<kxHalf*>& second, kxArray<kxBool>& flags,
                               double tol, const char*, const char*, kxBool, kxBool, kxArray<int>* shellIds);

  void DelEdge(kxHalf* a, kxHalf* b, kxHalf** afterB, kxHalf** afterA);  // KillEd, or kxErrInvEdge
  // The type of the set that a face's surface belongs to; one above the required type raises kxErrInvSurface.
  kxSsType chkDepSf(kxSurface* surface, kxSsType required);
};

class kxSsOp1 : public kxSsOp0 {
 public:
  kxBool ApxSf(kxSurface* surface, double tol, kxBool plainNodes, kxBool, kxBool divide) override;
  kxCurve ApxCv(const kxCurve& curve, double tol, kxBool plainNodes) override;

 private:
  kxBool mainSfApprox(kxSurface* surface, double tol, kxBool plainNodes, kxBool divide);
};
