// Reads any bytes as a binary model file. What is accepted must be valid, is tessellated, and what can be
// written of it must be read again.
#include "fuzz.h"
#include "host/NIMKnlTessellator.h"

namespace {

// Reads all that it is given, so that the sanitizers see every array and offset.
struct Store : NIMKnlTessStore {
  void StoreFace(int, unsigned char, float* points, int floats, float* normals, int, int* offsets, int count,
                 int*, int, int*, int*, int, int*, kxVector*, int*) override {
    for (int i = 0; i < 3 * count; ++i) {
      Require(offsets[i] >= 0 && offsets[i] < floats && offsets[i] % 3 == 0,
              "an offset lies outside its face");
      sum += points[offsets[i] + 2] + normals[offsets[i] + 2];
    }
    lastFloats = floats;
  }
  void StoreEdge(int, unsigned char, int count, int, int, int* offsets, kxVector*, int*) override {
    for (int i = 0; i < count; ++i)
      Require(offsets[i] >= 0 && offsets[i] < lastFloats, "an edge leaves its face");
  }
  void StoreEdge(int, unsigned char, int count, float* points, kxVector*, int*) override {
    for (int i = 0; i < 3 * count; ++i) sum += points[i];
  }

  int lastFloats = 0;
  double sum = 0;
};

// As a host chooses it, in proportion to the model. With a fixed one, a single huge number asks for as many
// triangles as the settings allow, which is slow but no fault.
double Tolerance(const kxModel* model) {
  double size = 0;
  for (const kxShell* shell : model->AllShl()) {
    for (const kxBoxType type : {kxBoxCurves, kxBoxWhole}) {
      try {
        const kxBox box = shell->BndBox(type);
        size = std::max(size, (box.MaxPnt() - box.MinPnt()).Length());
      } catch (const NIMError&) {  // it has nothing of that type
      }
    }
  }
  return size / 300;
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  NIMPGXOutput::Redirect(nullptr);
  NIMOKBModelImp document;
  if (document.ReadBuffer(reinterpret_cast<const char*>(data), size, nullptr) != 0) {
    Require(!kx_World->TopMdl(), "a failed read left a model");
    return 0;
  }
  Require(kx_World->IsValid() == kxStatOk, "the model that was read isn't valid");

  Store mesh;
  NIMKnlTessStore* store = &mesh;
  NIMKnlTessSettingsImp settings;
  settings.SetTolerance(Tolerance(document.GetkxModel()));
  NIMKnlTessellator tessellator(&document);
  tessellator.SetSettings(&settings);
  tessellator.Run(store);

  char* bytes = nullptr;
  int length = 0;
  if (document.WriteBuffer(bytes, length) != 0) return 0;
  const std::unique_ptr<char[]> owner(bytes);
  Require(NIMOKBModelImp().ReadBuffer(bytes, length, nullptr) == 0, "what was written can't be read");
  return 0;
}
