// The one environment of the process in which all models live.
#pragma once

#include "element/kxAtHash.h"
#include "element/kxLib.h"
#include "element/kxModel.h"

class kxEps;
class kxStr;

// Owns the models, the tolerance set and the field codec that the kernel uses, the objects behind its library
// interfaces, the registry of attribute prototypes and the index of its models. A host creates it with
// NewWld, sets it up with InitWld and the two factories, and ends it with TermWld and DelWld.
class kxWorld final : public kxTpEnv {
  KX_EDITORS
 public:
  static void* operator new(std::size_t size);
  static void operator delete(void* block, std::size_t size);

  kxElType ElType() const override { return kxElWorld; }

  static kxStat NewWld(kxWorld* world);        // null: a new one; else one holder more
  kxStat InitWld(kxGeom* geom, kxTopo* topo);  // takes over both factories, also when it fails
  kxStat TermWld();                            // ends with the first library that refuses
  static kxStat DelWld();                      // the last holder deletes the world
  static void DelPool();                       // the memory lists of all pooled classes

  kxModel* CurMdl() const { return current_; }  // null when none
  kxModel* ReqMdl() const {
    kxAssert(current_ != nullptr);
    return current_;
  }

  // For each library interface the current object, and those of the levels. An empty slot raises
  // kxErrNoModule.
#define X(Class, Name)                                         \
  Class* Name() const { return Filled(lib##Name##_.current); } \
  Class* Name(int level) const { return Filled(lib##Name##_.level[level != 0]); }
  KX_GEOM_LIBS(X)
  KX_TOPO_LIBS(X)
#undef X

  kxStat LoadLib(kxLib* lib);
  kxStat UnloadLib(int number);
  kxBool ChkLib(int number) const;

  // The registry of attribute prototypes. Operators call the hooks of the outside-class list and the kind-1
  // list; a walk over both is FindAttr(i, kxAtLogged) for i below AttrSize(kxAtLogged), over the first alone
  // below AttrSize(kxAtAll).
  kxBool RegAttr(kxPtr<kxAtData> prototype);  // false when the name is taken
  kxPtr<kxAtData> CanAttr(const char* name);
  kxPtr<kxAtData> FindAttr(const char* name) const;
  kxPtr<kxAtData> FindAttr(int i, kxAtType type) const;
  int AttrSize(kxAtType type) const;
  void GenAttr(const char* prefix, char* name);  // a fresh temporary name; room for 16 characters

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

  bool loadGeom(kxGeom* geom);
  bool loadTopo(kxTopo* topo);
  kxArray<kxPtr<kxAtData>>& HookList(const kxAtData& prototype);

  kxModel* current_ = nullptr;
  kxEps* eps_;  // owned; published as kx_Eps
  kxStr* str_;  // owned; published as kx_Str
#define X(Class, Name) Slot<Class> lib##Name##_;
  KX_GEOM_LIBS(X)
  KX_TOPO_LIBS(X)
#undef X
  kxLib* libraries_[18] = {};  // owned
  std::int32_t holders_ = 0;
  kxGeom* geom_ = nullptr;  // owned
  kxTopo* topo_ = nullptr;  // owned
  std::uint32_t mode_ = 0;
  std::uint32_t work_ = 0;  // bits 0-15: the modification mask; bit 8 + k: work bit k is reserved
  kxAtHash registry_;
  kxArray<kxPtr<kxAtData>> outside_;  // kind-1 prototypes of classes from outside the kernel
  kxArray<kxPtr<kxAtData>> logged_;   // the other kind-1 prototypes
  kxArray<kxPtr<kxAtData>> plain_;    // kind-0 prototypes
  std::int32_t nameCounter_ = 0;
  std::int32_t maxModelId_ = 0;
  kxElHashWld* models_ = nullptr;  // owned
};

extern kxWorld* kx_World;
