// The boundary representation: vertices, half-edges, edges, loops and faces, held by a shell.
//
// A face has loops; a loop is a ring of halves in boundary order; a half runs from its vertex to that of its
// next half; an edge joins two halves that run along its curve, the left one with it, the right one against
// it. A loop of one half without an edge is a lone vertex. Faces, edges and vertices are in rings of their
// shell (kxRing.h).
//
// Elements are made and killed by the basic operations only: constructors and destructors link and unlink,
// nothing else. An element must be without geometry and members when it dies.
#pragma once

#include "element/kxWork.h"
#include "foundation/kxBox.h"
#include "foundation/kxVector.h"

class kxBound;
class kxCurve;
class kxCvSeq;
class kxEdge;
class kxFace;
class kxGroup;
class kxHalf;
class kxLoop;
class kxModel;
class kxPoint;
class kxSfSet;
class kxShell;
class kxSurface;

class kxVertex final : public kxTpElem {
  KX_EDITORS
 public:
  kxElType ElType() const override { return kxElVertex; }
  kxModel* PrMdl() const override;

  kxShell* VxShl() const { return shell_; }
  kxVertex* NextVx() const;
  kxVertex* PrevVx() const;
  kxHalf* VxHf() const { return half_; }  // one of the halves that start here
  kxPoint* VxPt() const { return point_; }
  kxStat IsValid() const;
  kxStat IsValidAround() const;  // with the edges here, but for those that the short check looks at anyway

 protected:
  explicit kxVertex(kxShell* shell);
  ~kxVertex() override;

 private:
  kxShell* shell_;
  kxVertex* next_ = nullptr;
  kxVertex* prev_ = nullptr;
  kxHalf* half_ = nullptr;
  kxPoint* point_ = nullptr;  // owned
};

class kxHalf final : public kxTpElem {
  KX_EDITORS
 public:
  kxElType ElType() const override { return kxElHalf; }
  kxModel* PrMdl() const override;

  kxHalf* NextHf() const { return next_; }
  kxHalf* PrevHf() const { return prev_; }
  kxLoop* HfLp() const { return loop_; }
  kxEdge* HfEd() const { return edge_; }  // null for the half of a lone vertex
  kxVertex* HfVx() const { return vertex_; }
  kxHalf* MateHf() const;   // the other half of the edge
  kxCurve Curve3D() const;  // the edge's curve as this half runs
  kxPoint Point3D() const;
  kxCntStat CntStat(const kxHalf* next, kxCntStat cls) const;
  kxStat IsValid() const;

 protected:
  kxHalf() : kxTpElem(kxElHalf) {}
  ~kxHalf() override = default;

 private:
  kxHalf* next_ = nullptr;
  kxHalf* prev_ = nullptr;
  kxLoop* loop_ = nullptr;
  kxEdge* edge_ = nullptr;
  kxVertex* vertex_ = nullptr;
};

class kxEdge final : public kxTpElem {
  KX_EDITORS
 public:
  kxElType ElType() const override { return kxElEdge; }
  kxModel* PrMdl() const override;

  kxShell* EdShl() const { return shell_; }
  kxEdge* NextEd() const;
  kxEdge* PrevEd() const;
  kxHalf* LfHf() const { return left_; }
  kxHalf* RtHf() const { return right_; }
  kxCurve* EdCv() const { return curve_; }
  kxBool IsDegen() const;
  kxStat IsValid() const;

 protected:
  explicit kxEdge(kxShell* shell);
  ~kxEdge() override;

 private:
  kxShell* shell_;
  kxEdge* next_ = nullptr;
  kxEdge* prev_ = nullptr;
  kxHalf* left_ = nullptr;
  kxHalf* right_ = nullptr;
  kxCurve* curve_ = nullptr;  // owned
};

class kxLoop final : public kxTpElem {
  KX_EDITORS
 public:
  kxElType ElType() const override { return kxElLoop; }
  kxModel* PrMdl() const override;

  kxFace* LpFc() const { return face_; }
  kxLoop* NextLp() const;
  kxLoop* PrevLp() const;
  kxLoop* RingLp() const { return next_; }  // the next loop of the ring, past its head too
  kxHalf* LpHf() const { return half_; }

  kxVector LpCen() const;  // mean of the vertices
  // Unit normal of the area that the loop spans, zero when it spans none; on request that area and the chord
  // of the longest edge.
  kxVector LpNorm(double* area, kxVector* chord) const;
  kxDirStat LpDir() const;
  kxBound Bound(kxBool cross, kxExtType ext) const;
  kxStat IsValid() const;

 protected:
  explicit kxLoop(kxFace* face);
  ~kxLoop() override;

  void AddFc(kxFace* face);
  kxFace* RelFc();

 private:
  kxFace* face_ = nullptr;
  kxLoop* next_ = nullptr;
  kxLoop* prev_ = nullptr;
  kxHalf* half_ = nullptr;
};

class kxFace final : public kxTpElem {
  KX_EDITORS
  friend class kxLoop;

 public:
  kxElType ElType() const override { return kxElFace; }
  kxModel* PrMdl() const override;

  kxShell* FcShl() const { return shell_; }
  kxFace* NextFc() const;
  kxFace* PrevFc() const;
  kxLoop* TopLp() const { return top_; }
  kxLoop* EndLp() const { return kxRing::Last(top_); }
  kxLoop* OutLp() const { return outer_; }
  kxSurface* FcSf() const { return surface_; }  // null for the face that closes a rim of an open shell

  kxBool IsDegen() const;                                     // the only boundary encloses nothing
  kxArray<kxBound> Bound(kxBool cross, kxExtType ext) const;  // the outer loop first; no lone inner vertices
  // The plane of a flat face; else, with interp, a surface that fills the boundary, with force also one that
  // has other than four corners. Without interp, planeOnly takes the face as flat. Empty when there is none,
  // as for a bent face with holes, with three edges, or with a B-spline edge above degree 3.
  kxSurface IntplSf(kxBool interp, kxBool planeOnly, kxBool force) const;
  kxStat IsValid() const;
  kxStat IsValidAlone() const;  // the same without its loops

 protected:
  explicit kxFace(kxShell* shell);
  ~kxFace() override;

 private:
  kxShell* shell_;
  kxFace* next_ = nullptr;
  kxFace* prev_ = nullptr;
  kxLoop* top_ = nullptr;
  kxLoop* outer_ = nullptr;
  kxSurface* surface_ = nullptr;  // owned
};

// Reserved: nothing makes one.
class kxLayer final : public kxTpElem {
  KX_EDITORS
 public:
  kxElType ElType() const override { return kxElLayer; }
  kxModel* PrMdl() const override { return model_; }

 protected:
  explicit kxLayer(kxModel*) : kxTpElem(kxElLayer) {}
  ~kxLayer() override = default;

 private:
  kxModel* model_ = nullptr;
};

// One body of a model: the rings of its faces, edges and vertices and, when it has geometry, one set that
// says what kinds: a surface set for a body of faces, a curve set for a body of wires.
class kxShell final : public kxTpElem {
  KX_EDITORS
  friend class kxEdge;
  friend class kxFace;
  friend class kxLoop;
  friend class kxModel;
  friend class kxVertex;

 public:
  kxElType ElType() const override { return kxElShell; }
  kxModel* PrMdl() const override { return model_; }

  kxModel* ShlMdl() const { return model_; }
  kxShell* NextShl() const;
  kxShell* PrevShl() const;
  kxGroup* ShlGrp() const { return group_; }

  kxFace* TopFc() const { return topFace_; }
  kxEdge* TopEd() const { return topEdge_; }
  kxVertex* TopVx() const { return topVertex_; }
  kxFace* EndFc() const { return kxRing::Last(topFace_); }
  kxEdge* EndEd() const { return kxRing::Last(topEdge_); }
  kxVertex* EndVx() const { return kxRing::Last(topVertex_); }

  // First and last geometry of the rings.
  kxPoint* TopPt() const;
  kxPoint* EndPt() const;
  kxCurve* TopCv() const;
  kxCurve* EndCv() const;
  kxSurface* TopSf() const;
  kxSurface* EndSf() const;

  kxGmElem* ShlGm() const { return set_; }
  kxShlType ShlType() const;
  kxSfSet* ShlSs() const;
  kxCvSeq* ShlCs() const;
  kxShlStat ShlStat() const;  // once sewn: kxShlAllSf when it is closed, kxShlSomeSf when it is open

  kxBool IsNoTopo() const { return TstWork(kxWork::noTopo) != 0; }
  kxBool IsBCurve() const;
  kxBool IsNPatch() const;
  kxBool IsSPolyln() const;
  kxStat IsValid() const;

  // With kxBoxWhole it holds the shell, but also control points and parts of surfaces beyond their faces: a
  // drilled plate of 4 may show 50. Take dimensions from the points of the mesh.
  kxBox BndBox(kxBoxType type, kxBool = kxFalse) const;
  // Area, and volume with centroid and moments of inertia about the coordinate axes, of the shell transformed
  // by m, measured on a tessellation with the given settings. count is the most samples on one span, 32 as a
  // rule: where they don't suffice, the tolerance isn't kept. False when it can't be measured in full; but
  // what keeps a face from being meshed is raised by Volume.
  kxBool SfArea(kxTsType ts, int count, double tol, const kxMatrix& m, double* area) const;
  kxBool Volume(kxTsType ts, int count, double tol, const kxMatrix& m, double* volume, kxVector* centroid,
                kxVector* inertia) const;

 protected:
  explicit kxShell(kxModel* model);
  ~kxShell() override;

  kxFace* FcSeg() const { return faceSegment_; }

  // Marks the shell as changed, and the member with it, or a loop's face. In doubt is that member, or without
  // one the whole shell.
  void Touch();
  void Touch(kxTpElem* member);
  void Touch(kxLoop* loop);

 private:
  // A member joins and leaves one of the rings.
  template <class T>
  static void Join(kxShell* shell, T* kxShell::*head, T* member);
  template <class T>
  static void Leave(kxShell* shell, T* kxShell::*head, T* member, bool isReady);

  // Into and out of the model's lists of what is not known to be valid: the whole shell, or one of its
  // members.
  void Doubt();
  void Trust();
  void Doubt(kxTpElem* member);
  void Trust(kxTpElem* member);
  // Looks at a member in doubt. One that isn't valid calls its whole shell into doubt.
  static void Recheck(const kxTpElem* member);

  kxModel* model_;
  kxShell* next_ = nullptr;
  kxShell* prev_ = nullptr;
  kxGroup* group_ = nullptr;
  kxFace* topFace_ = nullptr;
  kxEdge* topEdge_ = nullptr;
  kxVertex* topVertex_ = nullptr;
  kxGmElem* set_ = nullptr;        // owned
  kxFace* faceSegment_ = nullptr;  // reserved: no operation sets it
  void* transient_ = nullptr;      // likewise
  kxShell* nextInDoubt_ = nullptr;
  kxShell** inDoubtAt_ = nullptr;  // the link of that list that leads here; null when it isn't in it
};

inline kxModel* kxVertex::PrMdl() const { return shell_->ShlMdl(); }
inline kxModel* kxEdge::PrMdl() const { return shell_->ShlMdl(); }
inline kxModel* kxFace::PrMdl() const { return shell_->ShlMdl(); }
inline kxModel* kxHalf::PrMdl() const { return vertex_ ? vertex_->PrMdl() : nullptr; }
inline kxModel* kxLoop::PrMdl() const {
  kxAssert(face_ != nullptr);
  return face_->PrMdl();
}

inline kxVertex* kxVertex::NextVx() const { return kxRing::Next(this, shell_->TopVx()); }
inline kxVertex* kxVertex::PrevVx() const { return kxRing::Prev(this, shell_->TopVx()); }
inline kxEdge* kxEdge::NextEd() const { return kxRing::Next(this, shell_->TopEd()); }
inline kxEdge* kxEdge::PrevEd() const { return kxRing::Prev(this, shell_->TopEd()); }
inline kxFace* kxFace::NextFc() const { return kxRing::Next(this, shell_->TopFc()); }
inline kxFace* kxFace::PrevFc() const { return kxRing::Prev(this, shell_->TopFc()); }
inline kxLoop* kxLoop::NextLp() const { return kxRing::Next(this, face_->TopLp()); }
inline kxLoop* kxLoop::PrevLp() const { return kxRing::Prev(this, face_->TopLp()); }

inline kxHalf* kxHalf::MateHf() const {
  if (!edge_) return nullptr;
  return edge_->LfHf() != this ? edge_->LfHf() : edge_->RtHf();
}
