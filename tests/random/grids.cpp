// Grids of samples over surfaces, from which meshes are made: how far the surface leaves the triangles
// between its samples, and how many samples that took.
#include "shapes.h"

namespace {

using namespace judge;

// The judge.

struct Grid {
  int columns = 0, rows = 0;
  kxArray<kxVector> params, points;

  Grid(const kxSurface& surface, double tolerance) {
    surface.GridPnt(kxTsFull, 32, &columns, &rows, &params, &points, nullptr, tolerance);
  }

  // Of places within the cells from the flat triangles there, cut along whichever diagonal lies nearer.
  double Farthest(const kxSurface& surface) const {
    double farthest = 0;
    for (int j = 0; j + 1 < rows; ++j) {
      for (int i = 0; i + 1 < columns; ++i) farthest = std::max(farthest, Sag(surface, j * columns + i));
    }
    return farthest;
  }

 private:
  double Sag(const kxSurface& surface, int first) const {
    const int last = first + columns + 1;
    const kxVector &a = points[first], &b = points[first + 1], &c = points[last - 1], &d = points[last];
    constexpr int steps = 5;
    double sags[2] = {};
    for (int k = 0; k < (steps + 1) * (steps + 1); ++k) {
      const double s = double(k % (steps + 1)) / steps, t = double(k / (steps + 1)) / steps;
      const kxVector flat[] = {
          s + t < 1 ? a + s * (b - a) + t * (c - a) : d + (1 - s) * (c - d) + (1 - t) * (b - d),
          s > t ? a + s * (b - a) + t * (d - b) : a + t * (c - a) + s * (d - c)};
      const double u = std::lerp(params[first].X(), params[last].X(), s),
                   v = std::lerp(params[first].Y(), params[last].Y(), t);
      kxVector on, normal;
      surface.PosDrv(u, v, &on, nullptr, nullptr, &normal);
      for (int way : {0, 1}) sags[way] = std::max(sags[way], std::abs((on - flat[way]) * normal));
    }
    return std::min(sags[0], sags[1]);
  }
};

// The loop.

void Sample(Random& random, Figures& figures) {
  const Shape shape = RandomShape(random);
  const double tolerance = std::max(0.001, random.Log(2e-4, 2e-2) * shape.size);
  const Grid grid(shape.surface, tolerance);
  const double off = grid.Farthest(shape.surface) / tolerance;
  figures["points"] += grid.points.Size();
  figures["above the tolerance"] += off > 1;
  char text[200];
  std::snprintf(text, sizeof text,
                "%s of %.3g at %.3g: %d x %d points, and the surface leaves them by %.2f tolerances",
                shape.name, shape.size, tolerance, grid.columns, grid.rows, off);
  Demand(off < 2, text);
}

}  // namespace

int main(int argc, char** argv) { return judge::Run(argc, argv, "grids", 4000, Sample); }
