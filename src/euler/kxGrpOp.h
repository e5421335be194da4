// The small operation interfaces of the topology module. They forward to the world's current Euler operators.
#pragma once

#include "element/kxWorld.h"

// What a group is by its place in the hierarchy, unless it has a stored type. Children that draw axes
// ("G@AxsDrw") don't count; a leaf is a group with shells and no children.
inline constexpr kxGrpType kxGrpMixed{0};     // none of the others
inline constexpr kxGrpType kxGrpOfGroups{1};  // no shells; children, of which none is a leaf
inline constexpr kxGrpType kxGrpOfLeaves{3};  // no shells; no children but leaves
inline constexpr kxGrpType kxGrpLeaf{4};      // a leaf with a parent

// What a class doesn't implement raises kxErrNoModule.
class kxGrpOp {
 public:
  virtual ~kxGrpOp() = default;
  virtual kxGroup* GenGrp();
  virtual void DelGrp(kxGroup* g, kxBool all);  // releases its links first; all must be false
  virtual void AddGrp(kxGroup* parent, kxGroup* child, kxGroup* before);
  virtual kxGroup* RelGrp(kxGroup* parent, kxGroup* child);
  virtual void AddShl(kxGroup* g, kxShell* s, kxShell* before);
  virtual kxShell* RelShl(kxGroup* g, kxShell* s);
  virtual void TrsGrp(kxGroup* g, const kxMatrix& m);
  virtual kxGrpType GrpType(kxGroup* g);
};

class kxGrpOp0 : public kxGrpOp {
 public:
  kxGroup* GenGrp() override;
  void DelGrp(kxGroup* g, kxBool all) override;
  void AddGrp(kxGroup* parent, kxGroup* child, kxGroup* before) override;
  kxGroup* RelGrp(kxGroup* parent, kxGroup* child) override;
  void AddShl(kxGroup* g, kxShell* s, kxShell* before) override;
  kxShell* RelShl(kxGroup* g, kxShell* s) override;
  void TrsGrp(kxGroup* g, const kxMatrix& m) override;
  kxGrpType GrpType(kxGroup* g) override;
};

class kxMdlOp {
 public:
  virtual ~kxMdlOp() = default;
  virtual void InitWld() = 0;  // deletes every model
  virtual kxModel* GenMdl(kxTpEnv* world, kxMdlType type) = 0;
  virtual kxTpEnv* DelMdl(kxModel* m, kxMdlType* type) = 0;
  virtual kxModel* CpyMdl(kxModel* m) = 0;
  virtual kxModel* ChgMdl(kxModel* m) = 0;
  virtual void Write(const kxArray<kxShell*>& shells, const char* path, kxBool text, kxBool order) = 0;
  virtual void Write(kxModel* m, const char* path, kxBool text, kxBool order, kxBool history) = 0;
  virtual kxArray<kxShell*> Read(kxModel* m, const char* path, kxBool* text, kxBool* order) = 0;
  virtual kxModel* Read(const char* path, kxBool* text, kxBool* order, kxBool* history) = 0;
};

class kxMdlOp0 : public kxMdlOp {
 public:
  void InitWld() override;
  kxModel* GenMdl(kxTpEnv* world, kxMdlType type) override;
  kxTpEnv* DelMdl(kxModel* m, kxMdlType* type) override;
  kxModel* CpyMdl(kxModel* m) override;
  kxModel* ChgMdl(kxModel* m) override;
  void Write(const kxArray<kxShell*>& shells, const char* path, kxBool text, kxBool order) override;
  void Write(kxModel* m, const char* path, kxBool text, kxBool order, kxBool history) override;
  kxArray<kxShell*> Read(kxModel* m, const char* path, kxBool* text, kxBool* order) override;
  kxModel* Read(const char* path, kxBool* text, kxBool* order, kxBool* history) override;
};

// Two interfaces without operations; the world holds an object of each.
class kxAdvOp {
 public:
  virtual ~kxAdvOp() = default;
};

class kxRndOp {
 public:
  virtual ~kxRndOp() = default;
};
