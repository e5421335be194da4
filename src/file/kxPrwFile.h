// The streams of the binary model file, and how its fields are encoded.
//
//   file      "R4-ZUM\0\0"  u32 level  f64 tolerance  attrs  u32 G  [level >= 2: u32 largest tag]  G × top
//   top       u32 E  E × entry  attrs
//   entry     u8 0  u32 number                          a body that was written before
//           | u8 1  u32 number  u32 S  S × shell  attrs
//   shell     u32 NF  u32 NE  u32 NV  u8 index width  u8 float width  u32 ID  tag  Shell
//             NF × (tag Face)  NE × ([NF = 0: tag] Edge)  NV × ([NF = NE = 0: tag] Vert)
//   tag       [level >= 2: u32]
//   attrs     u32 n  n × Attr
//
//   Crd, Vec  an index into the point table of the shell, of its index width: 1, 2 or 4 bytes
//   list      indices, -1 as all ones, closed by all ones less 1
//   Flt       a real of the shell's float width: 4 or 8 bytes
//   bytes     u32 n  n × u8
//   reals     u32 n  n × Flt
//   vectors   u32 n  3n × Flt
//
// All is little-endian. The records Shell, Face, Edge, Vert and Attr are laid out in kxPrwElem.cpp.
#pragma once

#include <cstdint>
#include <cstdio>
#include <cstring>
#include <map>
#include <memory>
#include <vector>

#include "file/kxPrwElem.h"

class kxMatrix;
class kxModel;
class kxNewFile;

// A stream of bytes, with what the records depend on: the two widths, and the shared curves and surfaces.
//
// A primitive answers false when its bytes could not be moved or its target is null. What can't be encoded or
// must not be in a file raises kxErrAssert: another width, an index below -1, a real that is not finite in
// single precision. Nothing is allocated for a count before the bytes that it promises have arrived.
class kxPrwFile {
 public:
  virtual ~kxPrwFile();
  virtual kxBool Read(void* buffer, std::size_t size) = 0;
  virtual kxBool Write(const void* data, std::size_t size, kxBool flag) = 0;

  std::uint32_t GetRBytes() const { return bytesRead_; }
  std::uint32_t GetWBytes() const { return bytesWritten_; }
  int GetIndexWidth() const { return indexWidth_; }
  int GetFloatWidth() const { return floatWidth_; }
  void SetWidths(int index, int real) { indexWidth_ = index, floatWidth_ = real; }
  kxBool IsDump() const { return dump_; }  // whether NIMPGXr4zumDump was set at load

  kxBool ReadU1(unsigned char* value) { return Get(value); }
  kxBool ReadU2(unsigned short* value) { return Get(value); }
  kxBool ReadU4(std::uint32_t* value) { return Get(value); }
  kxBool ReadF4(float* value) { return Get(value); }
  kxBool ReadF8(double* value) { return Get(value); }
  kxBool WriteU1(unsigned char value) { return Put(&value, sizeof value); }
  kxBool WriteU2(unsigned short value) { return Put(&value, sizeof value); }
  kxBool WriteU4(std::uint32_t value) { return Put(&value, sizeof value); }
  kxBool WriteF4(float value) { return Put(&value, sizeof value); }
  kxBool WriteF8(double value) { return Put(&value, sizeof value); }

  kxBool ReadU1(char* bytes, int n);
  kxBool ReadU1(kxArray<char>* bytes);
  kxBool WriteU1(const char* bytes, int n) { return n < 1 || (bytes && Put(bytes, n)); }
  kxBool WriteU1(const kxArray<char>& bytes) {
    return WriteU4(bytes.Size()) && Put(bytes.Data(), bytes.Size());
  }
  kxBool WriteChar(const char* text, kxBool flag);
  kxBool WriteCharEndl(const char* text, kxBool flag);

  kxBool ReadCrd(int* index);      // all ones is not -1 here
  kxBool ReadCrd(kxIntAry* list);  // appends
  kxBool WriteCrd(int index);
  kxBool WriteCrd(const kxIntAry& list);
  kxBool ReadVec(int* index) { return ReadCrd(index); }
  kxBool ReadVec(kxIntAry* list) { return ReadCrd(list); }
  kxBool WriteVec(int index) { return WriteCrd(index); }
  kxBool WriteVec(const kxIntAry& list) { return WriteCrd(list); }

  kxBool ReadFlt(double* value);
  kxBool ReadFlt(kxVector* value);
  kxBool ReadFlt(kxDoubleAry* values);
  kxBool ReadFlt(kxArray<kxVector>* values);
  kxBool WriteFlt(double value);
  kxBool WriteFlt(const kxVector& value);
  kxBool WriteFlt(const kxDoubleAry& values);
  kxBool WriteFlt(const kxArray<kxVector>& values);

  // The low byte of a type code; the mask is what the reader knows of the rest.
  kxBool ReadType(kxPrwElType* type, int mask);
  kxBool WriteType(kxPrwElType type, int mask);

  // Matrices take no bytes: only the unit matrix can be written.
  kxBool ReadMat(kxMatrix* matrix);
  kxBool WriteMat(const kxMatrix& matrix);

  kxBool ReadAttr(kxPrwPtr<kxPrwAttr>* chain);
  kxBool WriteAttr(kxPrwPtr<kxPrwAttr> chain);
  kxPrwPtr<kxPrwElem> ReadElem(kxPrwElType type);  // an unknown type raises kxErrNoMemory

  // Shared records by their ids; a later one replaces an earlier one. Null when there is none.
  void AddRefCv(kxPrwPtr<kxPrwCurv> record) { curves_.Add(record); }
  void AddRefSf(kxPrwPtr<kxPrwSurf> record) { surfaces_.Add(record); }
  kxPrwPtr<kxPrwCurv> GetRefCv(int id) const { return curves_.Get(id); }
  kxPrwPtr<kxPrwSurf> GetRefSf(int id) const { return surfaces_.Get(id); }

 protected:
  kxPrwFile();
  kxPrwFile(const kxPrwFile&) = default;
  kxPrwFile& operator=(const kxPrwFile&) = default;

  // The next bytes of the stream, where they lie in memory. The primitives take them without calling Read.
  struct Window {
    const char* next = nullptr;
    std::size_t size = 0;
  };
  const char* Advance(std::size_t size) {
    bytesRead_ += size;
    window_.size -= size;
    return std::exchange(window_.next, window_.next + size);
  }
  void Reset();  // the widths and the shared records, for another file

  Window window_;
  std::uint32_t bytesRead_ = 0;
  std::uint32_t bytesWritten_ = 0;

 private:
  template <class Record>
  class Shared {
   public:
    void Add(const kxPrwPtr<Record>& record) {
      kxAssert(record && record->GetId() >= 0);
      records_[record->GetId()] = record;
    }
    kxPrwPtr<Record> Get(int id) const {
      kxAssert(id >= 0);
      const auto found = records_.find(id);
      return found != records_.end() ? found->second : nullptr;
    }

   private:
    std::map<int, kxPrwPtr<Record>> records_;
  };

  // The next size bytes, valid until the next read; null when the stream ends before.
  const char* Take(std::uint64_t size) {
    return size && size <= window_.size ? Advance(size) : Collect(size);
  }
  const char* Collect(std::uint64_t size);
  template <class T>
  bool Get(T* value) {
    const char* const bytes = value ? Take(sizeof(T)) : nullptr;
    if (bytes) std::memcpy(value, bytes, sizeof(T));
    return bytes != nullptr;
  }
  bool Put(const void* data, std::size_t size) { return size == 0 || Write(data, size, kxFalse); }

  int IndexWidth() const;  // checked
  int FloatWidth() const;
  template <class Index>
  bool GetList(kxIntAry& list);
  template <class Value>
  bool GetReals(Value& value);
  template <class Array>
  bool GetArray(Array& values);
  template <class Value>
  bool PutReals(const Value* values, int n);

  int indexWidth_ = 4;
  int floatWidth_ = 4;
  Shared<kxPrwCurv> curves_;
  Shared<kxPrwSurf> surfaces_;
  kxBool dump_;
  std::vector<char> bytes_;  // room for one field
};

// A file on disk. Copies use the same file.
class kxPrwLocalFile : public kxPrwFile {
  friend class kxPrwModelReader;
  friend class kxPrwModelWriter;
  friend struct kxTestAccess;

 public:
  kxBool Read(void* buffer, std::size_t size) override;
  kxBool Write(const void* data, std::size_t size, kxBool flag) override;

  // Reads a new model into the world. The current model stays; without one, the new model is current. Null
  // when the file ends too early. A file that doesn't open raises kxErrFileNoRead, one without the magic or
  // of a level that is not accepted kxErrInvVersion, and a damaged one mostly kxErrAssert. A read that fails
  // leaves the world as it was. level, where given, gets that of the file; it is 0 after the other errors.
  kxModel* RdMdl(const char* name, unsigned int* level);
  // False when the bytes could not be written. A write that fails leaves the file as it was.
  kxBool WrMdl(const char* name, kxModel* model);

 private:
  virtual kxBool OpenRessourcesReading(const char* name);
  virtual kxBool CloseRessourcesReading();
  virtual kxBool OpenRessourcesWriting(const char* name);
  virtual kxBool CloseRessourcesWriting();  // what was written replaces the old file
  virtual void DropRessourcesWriting();     // what was written and not closed is thrown away

  bool Refill();

  std::shared_ptr<std::FILE> source_;
  std::shared_ptr<char[]> chunk_;  // the window lies in it
  std::size_t chunkSize_ = 0;
  std::shared_ptr<kxNewFile> target_;
};

// A block of memory. In place of a file's name it takes the start of the block to read.
class kxPrwBuffer : public kxPrwLocalFile {
  friend class kxPrwModelWriter;
  friend struct kxTestAccess;

 public:
  kxBool Read(void* buffer, std::size_t size) override;  // both answer false for 0 bytes
  kxBool Write(const void* data, std::size_t size, kxBool flag) override;

  using kxPrwLocalFile::RdMdl;  // without a size the block must hold a complete and sound file
  kxModel* RdMdl(const char* block, std::size_t size, unsigned int* level);

  using kxPrwLocalFile::WrMdl;
  // The block is from new char[] and belongs to the caller. Neither is set when the write fails.
  kxBool WrMdl(char*& block, int& size, kxModel* model);

  std::uint32_t GetSizeOfBuffer() const { return block_ ? block_->capacity : 0; }

 private:
  static constexpr std::size_t unknownSize = SIZE_MAX;

  struct Block {
    std::unique_ptr<char[]> bytes;
    std::uint32_t capacity = 0;
  };

  kxBool OpenRessourcesReading(const char* block) override;
  kxBool CloseRessourcesReading() override;
  kxBool OpenRessourcesWriting(const char* name) override;
  kxBool CloseRessourcesWriting() override { return kxTrue; }
  void DropRessourcesWriting() override {}

  void Grow(std::size_t size);

  std::size_t size_ = unknownSize;  // of the block that is opened next
  std::shared_ptr<Block> block_;    // that is written
};

// Moves fields between a stream and their places in memory, in one direction. So a layout stands once, for
// reading and writing:
//
//   bool Layout(kxPrwFields& io) { return io.U1(flags) && io.Crd(index) && io.Flt(radius); }
class kxPrwFields {
 public:
  static kxPrwFields From(kxPrwFile& file) { return {file, true}; }
  static kxPrwFields To(kxPrwFile& file) { return {file, false}; }

  kxPrwFile& File() const { return file_; }
  bool IsReading() const { return isReading_; }

  bool U1(int& value) { return Fixed(value, &kxPrwFile::ReadU1, &kxPrwFile::WriteU1, std::uint8_t()); }
  bool U2(int& value) { return Fixed(value, &kxPrwFile::ReadU2, &kxPrwFile::WriteU2, std::uint16_t()); }
  template <class Int>
  bool U4(Int& value) {
    return Fixed(value, &kxPrwFile::ReadU4, &kxPrwFile::WriteU4, std::uint32_t());
  }
  bool F8(double& value) { return isReading_ ? file_.ReadF8(&value) : file_.WriteF8(value); }
  bool Chars(char* chars, int n) { return isReading_ ? file_.ReadU1(chars, n) : file_.WriteU1(chars, n); }
  bool Bytes(kxArray<char>& bytes) { return isReading_ ? file_.ReadU1(&bytes) : file_.WriteU1(bytes); }
  bool Type(kxPrwElType& type, int mask) {
    return isReading_ ? file_.ReadType(&type, mask) : file_.WriteType(type, mask);
  }
  bool Attr(kxPrwPtr<kxPrwAttr>& chain) {
    return isReading_ ? file_.ReadAttr(&chain) : file_.WriteAttr(chain);
  }
  template <class... Fields>  // indices and lists
  bool Crd(Fields&... fields) {
    return ((isReading_ ? file_.ReadCrd(&fields) : file_.WriteCrd(fields)) && ...);
  }
  template <class... Fields>  // reals, vectors and arrays of them
  bool Flt(Fields&... fields) {
    return ((isReading_ ? file_.ReadFlt(&fields) : file_.WriteFlt(fields)) && ...);
  }

 private:
  kxPrwFields(kxPrwFile& file, bool isReading) : file_(file), isReading_(isReading) {}

  template <class Int, class Stored>
  bool Fixed(Int& value, kxBool (kxPrwFile::*read)(Stored*), kxBool (kxPrwFile::*write)(Stored),
             Stored stored) {
    if (!isReading_) return (file_.*write)(static_cast<Stored>(value));
    if (!(file_.*read)(&stored)) return false;
    value = static_cast<Int>(stored);
    return true;
  }

  kxPrwFile& file_;
  const bool isReading_;
};
