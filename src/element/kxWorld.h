// The one environment of the process in which all models live.
#pragma once

#include <memory>

#include "element/kxAtHash.h"
#include "element/kxLib.h"
#include "element/kxModel.h"
#include "foundation/kxEps.h"
#include "foundation/kxStr.h"

// Owns the models, the tolerance set and the field codec that the kernel uses, the objects behind its library
// interfaces, the registry of attribute prototypes and the index of its models. A host creates it with
// NewWld, sets it up with InitWld and the two factories, and ends it with TermWld and DelWld.
class kxWorld final : public kxTpEnv {
  KX_EDITORS
  friend class kxElem;
  friend class kxModel;

 public:
  static void* operator new(std::size_t size);
  static void operator delete(void* block, std::size_t size);

  kxElType ElType() const override { return kxElWorld; }

  // These answer kxStatInvalid when they fail, as NewWld(nullptr) does beside a world.
  static kxStat NewWld(kxWorld* world);        // null: a new one; kx_World: one holder more
  kxStat InitWld(kxGeom* geom, kxTopo* topo);  // takes over both factories, also when it fails; once only
  kxStat TermWld();                            // ends with the first library that refuses
  static kxStat DelWld();                      // the last holder deletes the world

  static void DelPool();  // releases the memory lists of all pooled classes

  kxModel* CurMdl() const { return current_; }  // null when none
  kxModel* ReqMdl() const {
    kxAssert(current_ != nullptr);
    return current_;
  }

  // For each library interface the current object, and those of the levels. An empty slot raises
  // kxErrNoModule. kxLib.h names the header of each.
#define X(Class, Name)                                         \
  Class* Name() const { return Filled(lib##Name##_.current); } \
  Class* Name(int level) const { return Filled(lib##Name##_.level[level != 0]); }
  KX_GEOM_LIBS(X)
  KX_TOPO_LIBS(X)
#undef X

  kxStat LoadLib(kxLib* lib);
  kxStat UnloadLib(int number);
  kxBool ChkLib(int number) const;

  // The registry of attribute prototypes. Hooks() are the logged ones, whose hooks the operators call: first
  // those of classes from outside the kernel, AttrSize(kxAtAll) of them, then the others. In both parts
  // temporary names come last. A copy of the list stays as it is when the registry changes.
  kxBool RegAttr(kxPtr<kxAtData> prototype);  // false when the name is taken
  kxPtr<kxAtData> CanAttr(const char* name);  // returns the prototype; null when absent
  kxPtr<kxAtData> FindAttr(const char* name) const;
  kxPtr<kxAtData> FindAttr(int i, kxAtType type) const;
  int AttrSize(kxAtType type) const;
  const kxArray<kxPtr<kxAtData>>& Hooks() const { return hooks_; }
  void GenAttr(const char* prefix, char* name);  // a fresh temporary name; room for 16 characters
  // Grows whenever an attribute with a temporary name may have come into a model.
  std::uint64_t TempsStored() const { return tempsStored_; }

  int RsvWork(kxBool onCreate);  // reserves one of the work bits 8 to 15; 0 when none is free
  void CanWork(int mask);
  int MdfWork() const { return static_cast<int>(work_ & 0xffff); }  // marks created and changed topology

  kxBool GetMode(kxWldMode m) const { return (mode_ & m) != 0; }
  void SetMode(kxWldMode m, kxBool on);
  kxBool ClrMode(kxWldMode m);

  kxModel* TopMdl() const { return static_cast<kxModel*>(ChEnv()); }
  kxModel* EndMdl() const;
  kxArray<kxModel*> AllMdl() const;
  kxModel* FindMdl(int id) const;
  int MaxMdlID() const { return maxModelId_; }
  kxStat IsValid() const;
  // The same answer, at the cost of the shells and groups that basic operations have changed since they were
  // found valid. It doesn't see damage that was done behind the basic operations.
  kxStat IsStillValid();

 protected:
  kxWorld();
  ~kxWorld() override;

 private:
  template <class T>
  struct Slot {
    T* current = nullptr;
    T* level[2] = {};  // owned
  };
  template <class T>
  static T* Filled(T* object) {
    if (!object) [[unlikely]]
      kxNoModule();
    return object;
  }

  bool loadGeom(std::unique_ptr<kxGeom> geom);
  bool loadTopo(std::unique_ptr<kxTopo> topo);
  void EndModels();
  void CancelAll();
  template <class Check>
  kxStat CheckModels(Check check) const;

  kxEps eps_;  // published as kx_Eps
  kxStr str_;  // published as kx_Str
  kxModel* current_ = nullptr;
#define X(Class, Name) Slot<Class> lib##Name##_;
  KX_GEOM_LIBS(X)
  KX_TOPO_LIBS(X)
#undef X
  kxLib* libraries_[18] = {};  // owned
  std::int32_t holders_ = 0;
  std::unique_ptr<kxGeom> geom_;
  std::unique_ptr<kxTopo> topo_;
  std::uint32_t mode_ = 0;
  std::uint32_t work_ = 0;  // bits 0-15: the modification mask; bit 8 + k: work bit k is reserved
  kxAtHash registry_;
  kxArray<kxPtr<kxAtData>> hooks_;  // a list is changed in place only while no copy shares it
  kxArray<kxPtr<kxAtData>> plain_;
  std::int32_t outsideHooks_ = 0;
  std::int32_t nameCounter_ = 0;
  std::uint64_t tempsStored_ = 0;
  std::int32_t maxModelId_ = 0;
  std::unique_ptr<kxElHashWld> models_;
  bool areModelsInDoubt_ = false;
  kxDoubts doubts_;                        // single models
  std::array<double, 3> checkedEps_ = {};  // the tolerances with which IsStillValid last ran
};

extern kxWorld* kx_World;

// The world, for code that a host can reach without one.
inline kxWorld* kxReqWorld() {
  kxAssert(kx_World != nullptr);
  return kx_World;
}
