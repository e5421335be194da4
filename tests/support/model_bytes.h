// Binary model files put together byte by byte, without the kernel's records.
#pragma once

#include <algorithm>
#include <cstdint>
#include <set>
#include <string>
#include <vector>

#include "foundation/kxVector.h"

namespace bytes {

using Bytes = std::string;

template <class T>
Bytes Raw(T value) {
  // Copies the value as it lies in memory, so the byte order is the host's and T must be trivially
  // copyable.
  return Bytes(reinterpret_cast<const char*>(&value), sizeof value);
}
// Narrows each int to its low byte: 0x80 becomes the single byte 80 although char may be signed.
inline Bytes U1(std::initializer_list<int> values) { return Bytes(values.begin(), values.end()); }
inline Bytes U4(std::uint32_t value) { return Raw(value); }
inline Bytes F4(std::initializer_list<double> values) {
  Bytes all;
  for (const double value : values) all += Raw(static_cast<float>(value));
  return all;
}
// A -1 between loops becomes the byte FF, and FE ends the list: {0, 1, -1, 2} gives 00 01 FF 02
// FE. An index therefore has to stay below 254.
inline Bytes List(const std::vector<int>& indices) { return Bytes(indices.begin(), indices.end()) + '\xFE'; }
inline Bytes Counted(const std::vector<Bytes>& items) {
  Bytes all = U4(items.size());
  for (const Bytes& item : items) all += item;
  return all;
}

inline Bytes Attr(int klass, Bytes name, const Bytes& value) {
  // Pads a short name with zero bytes and cuts a long one, so that the field has 16 bytes.
  // "_*_SystemIDs" has 12 characters and gets four zeros.
  name.resize(16);
  return U1({klass}) + name + U4(value.size()) + value;
}
inline Bytes Ints(const Bytes& name, const std::vector<int>& values) {
  Bytes value = U4(values.size());
  for (const int i : values) value += U4(i);
  return Attr(1, name, value);
}
inline Bytes Ids(const std::vector<int>& values) { return Ints("_*_SystemIDs", values); }

// The flags of face records.
constexpr int bare = 0x01, hasSurface = 0x02, hasAttributes = 0x04, hasId = 0x08, reversed = 0x10,
              infinite = 0x20, storedPlane = 0x40, flat = 0x80;

// A shell with indices of one byte. It counts what its note of IDs must say.
struct Shell {
  explicit Shell(std::vector<kxVector> table = {}) : points(std::move(table)) {}

  // Returns the index of the new point, which records then store in one byte.
  int Add(const kxVector& value) { return points.push_back(value), points.size() - 1; }

  Shell& Face(int flags, const std::vector<int>& loops, const Bytes& rest = {}) {
    faces.push_back(U1({flags}) + List(loops) + rest);
    // Splits the loops at -1 and joins each point to its follower, the last to the first: {0, 1,
    // 2, -1, 3, 4, 5} gives the sides 0-1, 1-2, 0-2, 3-4, 4-5 and 3-5.
    for (auto first = loops.begin(); first < loops.end();) {
      const auto last = std::find(first, loops.end(), -1);
      for (auto at = first; at != last; ++at) Join(*at, at + 1 != last ? at[1] : *first);
      first = last == loops.end() ? last : last + 1;
    }
    return *this;
  }
  Shell& Edge(int a, int b, const Bytes& curve = {}, int flags = 0) {  // what follows the indices
    // Flags of 0 mean "choose": 2 if curve bytes follow, else 0. Other flags are written as given.
    edges.push_back(U1({flags ? flags : curve.empty() ? 0 : 2, a, b}) + curve);
    Join(a, b);
    return *this;
  }
  Shell& Vertex(int index, const Bytes& attribute = {}) {
    vertices.push_back(attribute.empty() ? U1({0, index}) : U1({4, index}) + Counted({attribute}));
    used.insert(index);
    return *this;
  }
  Shell& Twin(int index, int source) {  // a negative source: the nearer neighbour
    vertices.push_back(source < 0 ? U1({0x08, index}) : U1({0x10, index, source}));
    // A twin's point and side were already counted through the loops. Section() takes one off both
    // totals for it.
    ++twins;
    return *this;
  }

  // The n-th shell has the ID n, and its elements IDs from 1000 n on. Tags count from 1 in each list.
  Bytes Section(int n = 1, int level = 3) const {
    const int first = 1000 * n;
    const auto end = [&](std::size_t count) { return first + static_cast<int>(count); };
    std::vector<Bytes> all = attributes;
    // The note goes last, into a copy, so Section() may be called again. For Cylinder() and n = 1
    // there are 3 faces, 7 sides and 6 used points; less 4 twins the ends are 1003, 1003 and 1002.
    all.push_back(Ids(
        {n, first, first, first, end(faces.size()), end(sides.size() - twins), end(used.size() - twins)}));

    Bytes out = U4(faces.size()) + U4(edges.size()) + U4(vertices.size()) + U1({1, floatWidth}) + U4(n);
    if (level >= 2) out += U4(70 + n);
    out += U4(points.size());
    for (const kxVector& p : points)
      out += floatWidth == 8 ? Raw(p.X()) + Raw(p.Y()) + Raw(p.Z()) : F4({p.X(), p.Y(), p.Z()});
    out += Counted(all);
    bool hasTags = level >= 2;
    for (const std::vector<Bytes>* records : {&faces, &edges, &vertices}) {
      for (std::size_t i = 0; i < records->size(); ++i) out += (hasTags ? U4(i + 1) : "") + (*records)[i];
      // Tags stop after the first list that has records. With faces present, edges and vertices
      // get none.
      hasTags = hasTags && records->empty();
    }
    return out;
  }

  std::vector<kxVector> points;
  std::vector<Bytes> attributes, faces, edges, vertices;
  int floatWidth = 4;

 private:
  void Join(int a, int b) {
    // Ordering the pair makes a side that two faces run in opposite directions count once.
    sides.insert(std::minmax(a, b));
    used.insert({a, b});
  }

  std::set<std::pair<int, int>> sides;
  std::set<int> used;
  int twins = 0;
};

inline Bytes Body(std::uint32_t number, int id, const std::vector<Bytes>& shells) {
  return U1({1}) + U4(number) + Counted(shells) + Counted({Ids({id})});
}
// Leads with 0 instead of Body()'s 1 and gives the number alone, without shells or IDs.
inline Bytes KnownBody(std::uint32_t number) { return U1({0}) + U4(number); }
inline Bytes Top(int id, const std::vector<Bytes>& entries) {
  return Counted(entries) + Counted({Ids({id})});
}

inline Bytes File(const std::vector<Bytes>& tops, int level = 3, const std::vector<Bytes>& attributes = {}) {
  // The length of 8 is needed: without it the string would end at the first of the two zero bytes.
  const Bytes head = Bytes("R4-ZUM\0\0", 8) + U4(level) + Raw(1e-4) + Counted(attributes);
  // From level 2 on one more number stands between the count of tops, which takes four bytes, and
  // the first top.
  return head + Counted(tops).insert(4, level >= 2 ? U4(99) : "");
}
inline Bytes FileOf(const Shell& shell, int level = 3) {
  return File({Top(1, {Body(1, 2, {shell.Section(1, level)})})}, level);
}

// Shapes.

inline Shell Cube(int flags = storedPlane) {
  Shell cube;
  // The bits of i are x, y and z: 5 is 101 in binary and becomes (10, 0, 10).
  for (int i = 0; i < 8; ++i) cube.Add(kxVector(i & 1, i >> 1 & 1, i >> 2) * 10);
  // Seen from outside, each loop runs counter-clockwise: 0, 2, 3, 1 turns about -z on the bottom.
  for (const std::vector<int>& loop :
       {std::vector{0, 2, 3, 1}, {4, 5, 7, 6}, {0, 1, 5, 4}, {2, 6, 7, 3}, {0, 4, 6, 2}, {1, 3, 7, 5}})
    cube.Face(flags, loop);
  return cube;
}

// One face over the square of 10 whose corners are the points 0 to 3, counter-clockwise from the origin.
inline Shell Square() { return Shell({{0, 0, 0}, {10, 0, 0}, {10, 10, 0}, {0, 10, 0}}); }

inline Bytes Circle(int centre, int normal) { return U1({2, 0x0A, centre, normal}); }

// Radius 10, height 5, with a seam. Its closed edges have two temporary vertices each.
inline Shell Cylinder() {
  Shell s({{10, 0, 0}, {10, 0, 0}, {10, 0, 0}, {10, 0, 5}, {10, 0, 5}, {10, 0, 5}});
  const int base = s.Add({0, 0, 0}), top = s.Add({0, 0, 5}), z = s.Add({0, 0, 1});
  // The loop goes round the base by 0, 1, 2, 0, up the seam to 3, back round the top by 5, 4, 3,
  // and closes down the seam.
  s.Face(hasSurface, {0, 1, 2, 0, 3, 5, 4, 3}, U1({4, 0, base, 0, top}) + F4({6.2831855}));
  s.Face(storedPlane, {0, 2, 1}).Face(flat, {3, 4, 5});
  s.Edge(1, 2, Circle(base, z)).Edge(4, 5, Circle(top, z));
  return s.Twin(1, 0).Twin(2, 0).Twin(5, 3).Twin(4, 3);
}

}  // namespace bytes
