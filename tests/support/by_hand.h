// Small models made without the basic operations, link by link.
#pragma once

#include <vector>

#include "access.h"
#include "curve/kxCurve.h"
#include "curve/kxCvSeq.h"
#include "curve/kxPoint.h"
#include "surface/kxSfSet.h"
#include "surface/kxSurface.h"

// Builds models by setting the links of elements directly, and takes them apart again. A model
// comes first, then shells, and then faces, loops, halves, edges and vertices, each of which gets
// its ID and index entry through Register(). Geometry goes through Tie(), which gives a handle its
// owner and enters its data once, and leaves through Drop(), which undoes the link. Delete() frees
// a whole model from the inside out, while Bare() and Bend() change one carrier in a model that
// lives on.
struct kxTestAccess::ByHand {
  static kxModel* Model(kxMdlType type = kxMdlPlain) {
    kxModel* const model = new kxModel(kx_World, type);
    model->SetID(++kx_World->maxModelId_);
    if (kx_World->models_) kx_World->models_->Insert(model);
    // Set before any vertex is placed, since Place() gives this tolerance to its points.
    model->tolerance_ = kxCurEps().Eps1();
    return model;
  }

  // A new member of the model, for T(owner).
  template <class T, class Owner>
  static T* Make(Owner* owner) {
    return Register(owner->PrMdl(), new T(owner));
  }
  static kxHalf* Half(kxLoop* loop, kxVertex* vertex) {
    kxHalf* const half = Register(loop->PrMdl(), new kxHalf);
    half->loop_ = loop;
    half->vertex_ = vertex;
    // A vertex keeps the first half made at it. In Lamina() that is the one in the front loop.
    if (!vertex->half_) vertex->half_ = half;
    kxRing::Insert(loop->half_, half);
    return half;
  }
  static kxFace* Face(kxShell* shell) {  // with its outer loop
    kxFace* const face = Make<kxFace>(shell);
    face->outer_ = Make<kxLoop>(face);
    return face;
  }

  // A shell of one vertex, as the first step of every solid.
  static kxShell* Dot(kxModel* model, const kxVector& position) {
    kxShell* const shell = Make<kxShell>(model);
    kxVertex* const vertex = Make<kxVertex>(shell);
    // The loop's single half is given no edge.
    Half(Face(shell)->outer_, vertex);
    Place(vertex, position);
    return shell;
  }

  // A shell of two faces back to back, within straight edges from corner to corner. The first face made has
  // the left halves, which run from each corner to the next.
  static kxShell* Lamina(kxModel* model, const std::vector<kxVector>& corners) {
    // Needs at least one corner, as the loop's first half is followed without a check.
    kxShell* const shell = Make<kxShell>(model);
    kxLoop* const front = Face(shell)->outer_;
    kxLoop* const back = Face(shell)->outer_;
    std::vector<kxVertex*> vertices;
    for (const kxVector& corner : corners) {
      vertices.push_back(Make<kxVertex>(shell));
      Place(vertices.back(), corner);
    }
    const std::size_t n = corners.size();
    // Inserting leaves the loop's half_ on the newest half, so the ring runs in the order of the
    // corners.
    for (std::size_t i = 0; i < n; ++i) Join(Make<kxEdge>(shell), Half(front, vertices[i]), true);
    // Made backwards, and each starts at the far end of its edge. With three corners the front
    // runs 0, 1, 2 and the back 0, 2, 1.
    for (std::size_t i = n; i-- > 0;) Half(back, vertices[(i + 1) % n]);
    // One step on from the newest half is the oldest, at corner 0. The back loop is set to start
    // at that corner too.
    kxHalf* left = front->half_ = front->half_->next_;
    kxHalf* right = back->half_;  // of the first edge
    back->half_ = right->next_;
    // The back ring holds the edges in reverse, so going forward in one and backward in the other
    // keeps both halves on the same edge.
    for (std::size_t i = 0; i < n; ++i, left = left->next_, right = right->prev_) {
      Join(left->edge_, right, false);
      left->edge_->curve_ = new kxCurve;
      // The curve has no data of its own, so it is marked as one to be built on demand.
      left->edge_->curve_->SetAuto();
      Tie(left->edge_, left->edge_->curve_);
    }
    return shell;
  }

  static void Place(kxVertex* vertex, const kxVector& position) {
    vertex->point_ = new kxPoint(new kxPtData(position, kxSpModel), vertex->PrMdl()->MdlTol());
    Tie(vertex, vertex->point_);
  }
  static void Cover(kxFace* face, const kxSurface& surface) {  // without data: one built on demand
    face->surface_ = new kxSurface(surface);
    if (!surface.SfData()) face->surface_->SetAuto();
    Tie(face, face->surface_);
  }
  static void Bare(kxFace* face) {  // takes its surface away
    // Holds the data through Drop(), which deletes the handle. The data is still needed to see
    // whether another handle uses it and, if none does, to take it out of the index.
    const kxPtr<kxSfData> data = face->surface_->SfData();
    // Must come before Drop(), which sets the ID to 0 and deletes the surface.
    Unregister(face->PrMdl(), face->surface_);
    Drop(face->surface_);
    if (data && !data->GmElem()) Unregister(face->PrMdl(), data);
  }
  static void Bend(kxEdge* edge, const kxCurve& curve) {  // gives it another curve
    kxModel* const model = edge->PrMdl();
    const kxPtr<kxCvData> data = edge->curve_->data_;
    Unregister(model, edge->curve_);
    Drop(edge->curve_);
    // If the new curve shares this data, it has no ID at this point, so Tie() enters it again
    // under a new one.
    if (data && !data->GmElem()) Unregister(model, data);
    edge->curve_ = new kxCurve(curve);
    Tie(edge, edge->curve_);
  }
  template <class Set>
  static Set* Give(kxShell* shell, int type) {  // a geometry set
    Set* const set = new Set;
    set->SetFlag(type);
    // Replaces the pointer without freeing a former set, so call this once per shell.
    shell->set_ = set;
    Own(shell, set);
    return set;
  }

  static void Link(kxGroup* parent, kxGroup* child) {
    // A link between groups is kept on both sides. The child list is made unsorted and the parent
    // list sorted.
    Add(parent->children_, child, kxFalse);
    Add(child->parents_, parent, kxTrue);
  }
  static void Link(kxGroup* group, kxShell* shell) {
    Add(group->shells_, shell, kxFalse);
    // A shell has room for one group only, so link it once.
    shell->group_ = group;
  }

  // Deletes a model with all it has.
  static void Delete(kxModel* model) {
    // The loops take the top element until none is left, so they rely on each destructor to unlink
    // its element from the list.
    while (kxShell* shell = model->topShell_) {
      if (shell->set_) Free(shell->set_), delete std::exchange(shell->set_, nullptr);
      while (kxFace* face = shell->topFace_) {
        while (kxLoop* loop = face->top_) {
          while (kxHalf* half = loop->half_) kxRing::Remove(loop->half_, half), delete half;
          delete loop;
        }
        // Geometry goes before its carrier, while the pointer to it can still be reached.
        Drop(face->surface_);
        delete face;
      }
      while (kxEdge* edge = shell->topEdge_) Drop(edge->curve_), delete edge;
      while (kxVertex* vertex = shell->topVertex_) Drop(vertex->point_), delete vertex;
      shell->group_ = nullptr;
      delete shell;
    }
    // Groups may stand in each other's lists, but each is deleted once, through the model's own
    // list. Only the lists are deleted here, not their members.
    while (kxGroup* group = model->topGroup_) {
      delete std::exchange(group->parents_, nullptr);
      delete std::exchange(group->children_, nullptr);
      delete std::exchange(group->shells_, nullptr);
      delete std::exchange(group->childToParent_, nullptr);
      delete std::exchange(group->parentToChild_, nullptr);
      delete group;
    }
    model->tolerance_ = 0;
    model->scale_ = 1;
    if (kx_World->models_) kx_World->models_->Remove(model);
    // Otherwise the world would keep a pointer to a deleted model.
    if (kx_World->current_ == model) kx_World->current_ = nullptr;
    delete model;
  }

 private:
  static void Join(kxEdge* edge, kxHalf* half, bool isLeft) {
    half->edge_ = edge;
    (isLeft ? edge->left_ : edge->right_) = half;
  }
  static void Own(kxTpElem* owner, kxGmOwned* geometry) {
    Register(owner->PrMdl(), geometry);
    geometry->owner_ = owner;
    // Marks the geometry as carried by an element. Free() clears the flag together with the owner.
    geometry->SetFlag(kxGmOwned::carriedBit);
  }
  template <class Handle>
  static void Tie(kxTpElem* carrier, Handle* handle) {
    Own(carrier, handle);
    if (!handle->data_) return;
    // Several handles can share data. An ID shows that it is already in the index, so it is not
    // entered twice.
    if (!handle->data_->ElID()) Register(carrier->PrMdl(), static_cast<kxGmData*>(handle->data_));
    handle->Link();
  }
  // Does not touch the index. Where the model lives on, call Unregister() first, as Bare() and
  // Bend() do.
  static void Free(kxGmOwned* geometry) {
    geometry->owner_ = nullptr;
    geometry->ClrFlag(kxGmOwned::carriedBit);
    geometry->SetID(0);
  }
  // The cast holds for sets from Give(), which passes them to Own() as kxGmOwned.
  static void Free(kxGmElem* set) { Free(static_cast<kxGmOwned*>(set)); }
  template <class Handle>
  static void Drop(Handle*& handle) {
    if (!handle) return;
    // Mirrors Tie(), which links only handles that have data.
    if (handle->data_) handle->Unlink();
    Free(handle);
    // The handle is a reference to the carrier's own pointer, so the carrier is left with null.
    delete std::exchange(handle, nullptr);
  }
  static void Add(kxGrpHash*& set, kxTpElem* member, kxBool sorted) {
    // The order is chosen when the first member is added. Later calls cannot change it.
    if (!set) set = new kxGrpHash(sorted);
    set->Insert(member, nullptr);
  }
};
