// Shells from polygon meshes. The whole topology is worked out in tables first; they tell whether the
// polygons form a shell at all, and what to make.
#include <algorithm>
#include <climits>

#include "basic/kxShellDraft.h"
#include "foundation/kxList.h"
#include "mesh/kxPolygon.h"
#include "surface/kxSfSet.h"
#include "surface/kxSurface.h"

struct kxEdit::Polygon {
  static constexpr int none = -1;

  // A corner of a face. It stands for the half that runs from here to the next corner.
  struct Corner {
    int vertex = none;
    int next = none;  // in the face
    int prev = none;
    int sibling = none;   // the next corner at the same vertex
    int opposite = none;  // the corner that runs the other way along the same edge
    int half = none;      // edge number * 2, + 1 for the right half
  };

  // A vertex and its fan: the faces around it, from each one to the next across the edge that arrives here.
  struct Vertex {
    int point = none;    // in the polygon mesh
    int corner = none;   // the first of its siblings, then the one that begins the fan
    int border = none;   // the corner that ends an open fan: it runs here along the mesh's boundary
    int visitor = none;  // while edges are matched: the corner that runs here from the vertex at hand
  };

  // Two-sided and closed: where the polygons leave a boundary, a cap face runs along it.
  class Mesh {
   public:
    // False when the polygons don't form a shell.
    bool Build(const kxPolygon& polygons) {
      if (!Read(polygons) || !MatchEdges() || !OrderFans()) return false;
      CloseBoundaries();
      NumberEdges();
      return true;
    }

    kxList<Vertex> vertices;  // in the order of the points
    kxList<Corner> corners;   // face by face
    kxList<int> faces;        // the first corner of each face: those of the polygons, then the caps
    int polygonCount = 0;
    int faceCount = 0;
    int edgeCount = 0;

   private:
    bool Read(const kxPolygon& polygons) {
      const int pointCount = polygons.PntSize(), indexCount = polygons.IdxSize();
      kxList<int> vertexOf(pointCount, none);  // the vertex of each point
      int used = 0;
      for (int i = 0; i < indexCount; ++i) {
        const int point = polygons.GetIdx(i);
        if (point < 0) continue;
        if (point >= pointCount) return false;
        vertexOf[point] = 0;
        ++used;
        if (i == 0 || polygons.GetIdx(i - 1) < 0) ++polygonCount;
      }
      int vertexCount = 0;
      for (int& vertex : vertexOf)
        if (vertex != none) vertex = vertexCount++;
      if (vertexCount < 3) return false;

      vertices.resize(vertexCount);
      for (int i = 0; i < pointCount; ++i)
        if (vertexOf[i] != none) vertices[vertexOf[i]].point = i;
      corners.resize(used);
      faces.resize(polygonCount);
      for (int i = 0; i < indexCount; ++i) {
        const int first = cornerCount_;
        for (; i < indexCount && polygons.GetIdx(i) >= 0; ++i) AddCorner(vertexOf[polygons.GetIdx(i)]);
        if (cornerCount_ > first) EndFace(first);
      }
      return true;
    }

    void AddCorner(int vertex) {
      Corner& corner = corners[cornerCount_];
      corner.vertex = vertex;
      corner.prev = cornerCount_ - 1;
      corner.next = ++cornerCount_;
    }
    void EndFace(int first) {
      corners[first].prev = cornerCount_ - 1;
      corners[cornerCount_ - 1].next = first;
      faces[faceCount++] = first;
    }

    // False when an edge is used twice in one direction or leads back to its vertex.
    bool MatchEdges() {
      for (int i = cornerCount_; i-- > 0;) {
        int& first = vertices[corners[i].vertex].corner;
        corners[i].sibling = first;
        first = i;
      }
      for (int i = 0; i < std::ssize(vertices); ++i) {
        const auto cornerTo = [&](int vertex) {
          const int corner = vertices[vertex].visitor;
          return corner != none && corners[corner].vertex == i ? corner : none;
        };
        const int first = vertices[i].corner;
        for (int c = first; c != none; c = corners[c].sibling) {
          const int end = corners[corners[c].next].vertex;
          if (end == i || cornerTo(end) != none) return false;
          vertices[end].visitor = c;
        }
        for (int c = first; c != none; c = corners[c].sibling) {
          Corner& arriving = corners[corners[c].prev];
          arriving.opposite = cornerTo(arriving.vertex);
        }
      }
      return true;
    }

    // False when the faces at a vertex form more than one fan.
    bool OrderFans() {
      for (Vertex& vertex : vertices) {
        int left = 0, begin = none;
        for (int c = vertex.corner; c != none; c = corners[c].sibling) {
          ++left;
          if (begin == none && corners[c].opposite == none) begin = c;
        }
        if (begin != none) vertex.corner = begin;
        int c = vertex.corner, arriving;
        do {
          --left;
          arriving = corners[c].prev;
          c = corners[arriving].opposite;
        } while (c != none && c != vertex.corner);
        if (left != 0) return false;
        if (c != none) continue;
        vertex.border = arriving;
        ++borderCount_;
      }
      return true;
    }

    // A cap runs against the polygons: from each vertex to where its border comes from.
    void CloseBoundaries() {
      if (borderCount_ == 0) return;
      if (borderCount_ > INT_MAX - cornerCount_) kxErrNoMemory().Throw(__FILE__, __LINE__);
      corners.resize(cornerCount_ + borderCount_);
      faces.resize(polygonCount + borderCount_ / 3);
      for (int i = 0; i < std::ssize(vertices); ++i) {
        if (vertices[i].border == none) continue;
        const int first = cornerCount_;
        for (int v = i; vertices[v].border != none;) {
          const int border = std::exchange(vertices[v].border, none);
          corners[cornerCount_].opposite = border;
          corners[border].opposite = cornerCount_;
          AddCorner(v);
          v = corners[border].vertex;
        }
        EndFace(first);
      }
    }

    // By vertex, and there in the order of the fan. The left half runs from the vertex that comes first.
    void NumberEdges() {
      for (const Vertex& vertex : vertices) {
        int c = vertex.corner;
        do {
          Corner& corner = corners[c];
          if (corner.half == none) {
            corner.half = 2 * edgeCount;
            corners[corner.opposite].half = 2 * edgeCount + 1;
            ++edgeCount;
          }
          c = corners[corner.prev].opposite;
        } while (c != vertex.corner);
      }
      kxAssert(cornerCount_ == std::ssize(corners) && 2 * std::int64_t{edgeCount} == cornerCount_);
    }

    int cornerCount_ = 0;
    int borderCount_ = 0;
  };

  // Makes the elements of a mesh, and returns its vertices.
  static kxList<kxVertex*> Make(ShellDraft& draft, const Mesh& mesh, const kxPolygon& polygons,
                                kxArray<kxSurface*>& surfaces) {
    const int vertexCount = static_cast<int>(mesh.vertices.size());
    draft.Reserve(3 * std::int64_t{vertexCount} + 4 * std::int64_t{mesh.edgeCount} +
                  2 * std::int64_t{mesh.faceCount} + mesh.polygonCount + 2);
    kxShell* const shell = draft.Open();

    kxList<kxHalf*> halves(2 * mesh.edgeCount);
    for (int i = 0; i < 2 * mesh.edgeCount; i += 2) {
      const kxEdge* const edge = draft.AddEdge();
      halves[i] = edge->left_;
      halves[i + 1] = edge->right_;
    }
    kxList<kxVertex*> vertices(vertexCount);
    for (int i = 0; i < vertexCount; ++i) {
      vertices[i] = draft.AddVertex(polygons.GetPnt(mesh.vertices[i].point));
      vertices[i]->half_ = halves[mesh.corners[mesh.vertices[i].corner].half];
    }
    for (int i = 0; i < mesh.faceCount; ++i) {
      kxFace* const face = AtEnd(shell->topFace_, [&] { return draft.AddFace(); });
      if (i < mesh.polygonCount) surfaces[i] = draft.Cover(face);
      const int first = mesh.faces[i];
      face->outer_->half_ = halves[mesh.corners[first].half];
      int c = first;
      do {
        const Corner& corner = mesh.corners[c];
        kxHalf* const half = halves[corner.half];
        half->next_ = halves[mesh.corners[corner.next].half];
        half->prev_ = halves[mesh.corners[corner.prev].half];
        half->loop_ = face->outer_;
        half->vertex_ = vertices[corner.vertex];
        c = corner.next;
      } while (c != first);
    }
    return vertices;
  }
};

using Polygon = kxEdit::Polygon;

kxArray<kxSfSet*> kxBasic0::GenShl(const kxPolygon& polygons, kxSsType type, kxArray<kxPoint*>* points,
                                   kxBool flag, kxArray<kxSurface*>* surfaces, kxIntAry* used,
                                   kxArray<kxPoint*>* allPoints, kxModel* model) {
  if (flag) kxErrInvPolygon().Throw(__FILE__, __LINE__);
  kxAssert(points && model && !model->history_);
  const int pointCount = polygons.PntSize();
  kxArray<kxPoint*> pointOf(pointCount);
  Polygon::Mesh mesh;
  if (!mesh.Build(polygons)) {
    *points = pointOf;
    if (surfaces) surfaces->Clear();
    return {};
  }

  kxEdit::ShellDraft draft(model);
  kxArray<kxSurface*> surfaceOf(mesh.polygonCount);
  const kxList<kxVertex*> vertices = Polygon::Make(draft, mesh, polygons, surfaceOf);
  kxIntAry isUsed(used && allPoints ? pointCount : 0);
  kxArray<kxPoint*> inOrder(static_cast<int>(vertices.size()));
  for (int i = 0; i < inOrder.Size(); ++i) {
    const int point = mesh.vertices[i].point;
    pointOf[point] = inOrder[i] = vertices[i]->point_;
    if (isUsed.Size()) isUsed[point] = 1;
  }
  kxSfSet* const set = Mss(model);
  kxShell* const shell = draft.Keep();
  Tss(shell, set);
  Ttyss(set, type);

  *points = pointOf;
  if (surfaces) *surfaces = surfaceOf;
  if (used && allPoints) {
    *used = isUsed;
    *allPoints = inOrder;
  }
  return {&set, 1, 0};
}
kxArray<kxSfSet*> kxBasic0::GenShl(const kxPolygon& polygons, kxSsType type, kxArray<kxPoint*>* points,
                                   kxBool flag, kxArray<kxSurface*>* surfaces, kxModel* model) {
  return GenShl(polygons, type, points, flag, surfaces, nullptr, nullptr, model);
}
kxArray<kxSfSet*> kxBasic0::GenShl(const kxPolygon& polygons, kxSsType type, kxArray<kxPoint*>* points,
                                   kxBool flag, kxModel* model) {
  return GenShl(polygons, type, points, flag, nullptr, nullptr, nullptr, model);
}
