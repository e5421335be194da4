// Direct access to the element model, for tests that build or damage models by hand.
#pragma once

#include <utility>

#include "element/kxWorld.h"

struct kxTestAccess {
  // A test file may define one of these to keep its own helpers in it; they have the same access.
  struct Attr;
  struct Basic;
  struct ByHand;
  struct CurveList;
  struct Dump;
  struct Element;
  struct Geometry;
  struct History;
  struct Logger;

  // Constructors and destructors are protected.
  template <class T, class... Args>
  static T* New(Args&&... args) {
    return new T(std::forward<Args>(args)...);
  }
  template <class T>
  static void Delete(T* object) {
    delete object;
  }

  static void SetID(kxElem* element, int id) { element->SetID(id); }
  static int& MaxID(kxModel* model, kxElType type) { return model->MaxID_(type); }
  // Gives an element the next ID of its type in a model, and enters it in the model's index.
  template <class T>
  static T* Register(kxModel* model, T* element) {
    element->SetID(++model->MaxID_(element->ElType()));
    model->hash_->Insert(element);
    return element;
  }
  static void Unregister(kxModel* model, kxElem* element) {
    model->hash_->Remove(element);
    element->SetID(0);
  }

  // The links, to read and to set: Next(half) = other.
#define KX_LINK(Name, field)      \
  template <class T>              \
  static auto& Name(T* element) { \
    return element->field;        \
  }
  KX_LINK(Next, next_)
  KX_LINK(Prev, prev_)
  KX_LINK(Owner, owner_)    // of geometry
  KX_LINK(Data, data_)      // of a handle
  KX_LINK(Shell, shell_)    // of a vertex, an edge or a face
  KX_LINK(Model, model_)    // of a shell or a group
  KX_LINK(Face, face_)      // of a loop
  KX_LINK(Loop, loop_)      // of a half
  KX_LINK(Edge, edge_)      // of a half
  KX_LINK(Vertex, vertex_)  // of a half
  KX_LINK(Half, half_)      // of a vertex or a loop
  KX_LINK(Left, left_)      // of an edge
  KX_LINK(Right, right_)    // of an edge
  KX_LINK(Top, top_)        // of a face
  KX_LINK(Outer, outer_)    // of a face
  KX_LINK(Point, point_)
  KX_LINK(Curve, curve_)
  KX_LINK(Surface, surface_)
  KX_LINK(Set, set_)      // of a shell
  KX_LINK(Group, group_)  // of a shell
  KX_LINK(TopFace, topFace_)
  KX_LINK(TopEdge, topEdge_)
  KX_LINK(TopVertex, topVertex_)
  KX_LINK(TopShell, topShell_)
  KX_LINK(TopGroup, topGroup_)
  KX_LINK(Parents, parents_)    // of a group
  KX_LINK(Children, children_)  // of a group
  KX_LINK(Shells, shells_)      // of a group
  KX_LINK(MatCP, childToParent_)
  KX_LINK(MatPC, parentToChild_)
  KX_LINK(History, history_)
  KX_LINK(Tolerance, tolerance_)
  KX_LINK(Scale, scale_)
  KX_LINK(Index, hash_)       // of a model
  KX_LINK(Models, models_)    // of the world
  KX_LINK(Current, current_)  // model of the world
  KX_LINK(MaxMdlID, maxModelId_)
#undef KX_LINK
};
