// Reads a model file and writes its mesh as a Wavefront OBJ file:  example_mesh FILE OBJ [TOLERANCE]
#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <memory>
#include <string>
#include <vector>

#include "foundation/kxLog.h"
#include "host/NIMKnlTessellator.h"
#include "host/NIMOKBModel.h"
#include "platform/catalogue.h"
#include "platform/error.h"
#include "platform/trace.h"

namespace {

// Writes each face as it comes, and measures the mesh.
class ObjStore : public NIMKnlTessStore {
 public:
  explicit ObjStore(std::ostream& out) : out_(out) { out.precision(9); }

  void StoreFace(int id, unsigned char, float* points, int floats, float* normals, int, int* offsets,
                 int count, int*, int, int*, int*, int, int*, kxVector*, int*) override {
    out_ << "g face" << id << '\n';
    for (int i = 0; i < floats; i += 3) {
      out_ << "v " << points[i] << ' ' << points[i + 1] << ' ' << points[i + 2] << '\n';
      out_ << "vn " << normals[i] << ' ' << normals[i + 1] << ' ' << normals[i + 2] << '\n';
    }
    for (const int* corners = offsets; corners < offsets + 3 * count; corners += 3) {
      kxVector p[3];
      out_ << 'f';
      for (int k = 0; k < 3; ++k) {
        const float* const point = points + corners[k];
        p[k] = kxVector(point[0], point[1], point[2]);
        const long number = nextPoint_ + corners[k] / 3;
        out_ << ' ' << number << "//" << number;
      }
      out_ << '\n';
      area += ((p[1] - p[0]) % (p[2] - p[0])).Length() / 2;
      volume += p[0] * (p[1] % p[2]) / 6;
    }
    ++faces;
    triangles += count;
    nextPoint_ += floats / 3;
  }

  long faces = 0, triangles = 0;
  double area = 0, volume = 0;

 private:
  std::ostream& out_;
  long nextPoint_ = 1;
};

// A return code is 10000 + the number of an error in the catalogue.
const char* Reason(long code) {
#define X(kind, name, number, text) \
  if (code == 10000 + std::atoi(number)) return text;
  NIM_OKB_ERRORS(X)
#undef X
  return "unknown error";
}

int Fail(const char* path, const char* why, const char* detail = "") {
  std::fprintf(stderr, "%s: %s%s\n", path, why, detail);
  return 1;
}

}  // namespace

int main(int argc, char** argv) try {
  if (argc < 3) return Fail("usage", "example_mesh FILE OBJ [TOLERANCE]");
  char* rest = nullptr;
  const double tolerance = argc > 3 ? std::strtod(argv[3], &rest) : 0.02;
  if ((rest && *rest) || !std::isfinite(tolerance) || tolerance <= 0)
    return Fail(argv[3], "the tolerance must be a positive number");
  NIMPGXOutput::Redirect(nullptr);  // the kernel's trace lines

  // Read would do, but takes only names with ".r4zum".
  std::ifstream file(argv[1], std::ios::binary);
  if (!file || std::filesystem::is_directory(argv[1]))
    return Fail(argv[1], "no such file, or no right to read it");
  const std::vector<char> bytes(std::istreambuf_iterator<char>(file), {});
  const std::unique_ptr<NIMOKBModel> model(NIMCreateOKBModel());
  if (const long code = model->ReadBuffer(bytes.data(), bytes.size(), nullptr))
    return Fail(argv[1], "not a model file, or one that is damaged or too new: ", Reason(code));

  const std::unique_ptr<NIMKnlTessSettings> settings(NIMCreateKnlTessSettings());
  settings->SetTolerance(tolerance);
  std::ofstream obj(argv[2]);
  ObjStore mesh(obj);
  kxLogSetPath((argv[2] + std::string(".log")).c_str());
  NIMKnlTessStore* store = &mesh;
  NIMKnlTessellator tessellator(model.get());
  tessellator.SetSettings(settings.get());
  tessellator.SetFollowElemByElid();  // the store gets the numbers that the log names faces by
  tessellator.Run(store);
  if (!obj.flush()) return Fail(argv[2], "can't be written");

  std::printf("%s: %ld faces, %ld triangles, area %.6g, volume %.6g\n", argv[1], mesh.faces, mesh.triangles,
              mesh.area, mesh.volume);
  std::printf("mesh written to %s, log to %s\n", argv[2], kxLogPathName);
  // It has the faces without mesh, and those whose mesh may be wrong. It can be read while it is open.
  std::ifstream log(kxLogPathName);
  for (std::string line; std::getline(log, line);) std::puts(line.c_str());
} catch (const NIMError& error) {
  return Fail(argv[1], error.GetNLSMessage().CastToCharPtr());
}
