// The fields of the binary model file, and its streams on disk and in memory.
#include "file/kxPrwFile.h"

#include <sys/stat.h>

#include <algorithm>
#include <cfloat>
#include <climits>
#include <cmath>
#include <span>

#include "file/kxNewFile.h"
#include "foundation/kxEps.h"
#include "foundation/kxMatrix.h"

namespace {

constexpr std::size_t chunkSize = 65536;        // bytes that are asked at a time of a stream of unknown size
constexpr off_t largestChunk = 16 << 20;        // a file up to this size is taken in one piece
constexpr std::uint32_t firstBlockSize = 4096;  // of the memory that is written to

const bool dumpIsSet = NIMGetEnv("NIMPGXr4zumDump") != nullptr;

template <class Value>
constexpr int realsIn = sizeof(Value) / sizeof(double);

template <class T>
T Load(const char*& bytes) {
  T value;
  std::memcpy(&value, bytes, sizeof value);
  bytes += sizeof value;
  return value;
}

double Checked(double real) {
  kxAssert(std::fabs(real) <= FLT_MAX);
  return real;
}

void Decode(const char*& bytes, int width, double& real) {
  real = Checked(width == 4 ? Load<float>(bytes) : Load<double>(bytes));
}
void Decode(const char*& bytes, int width, kxVector& vector) {
  Decode(bytes, width, vector.X_());
  Decode(bytes, width, vector.Y_());
  Decode(bytes, width, vector.Z_());
}

void Encode(char*& bytes, int width, double real) {
  const float single = static_cast<float>(Checked(real));
  width == 4 ? std::memcpy(bytes, &single, 4) : std::memcpy(bytes, &real, 8);
  bytes += width;
}
void Encode(char*& bytes, int width, const kxVector& vector) {
  for (double real : {vector.X(), vector.Y(), vector.Z()}) Encode(bytes, width, real);
}

int AsSize(std::uint64_t count) {
  if (count > INT_MAX) kxErrNoMemory().Throw(__FILE__, __LINE__);
  return static_cast<int>(count);
}

template <class Index>
constexpr Index endMark = static_cast<Index>(-2);

template <class Index>
void Append(kxIntAry& list, const char* bytes, std::size_t count) {
  const int start = list.Resize(AsSize(list.Size() + count));
  for (int& index : std::span(list.Data() + start, count)) {
    const Index stored = Load<Index>(bytes);
    index = stored == static_cast<Index>(-1) ? -1 : static_cast<int>(stored);
    kxAssert(index >= -1);
  }
}

}  // namespace

kxPrwFile::kxPrwFile() : dump_(dumpIsSet) {}
kxPrwFile::~kxPrwFile() = default;

void kxPrwFile::Reset() {
  SetWidths(4, 4);
  curves_ = {};
  surfaces_ = {};
}

// The room grows with the bytes that have arrived, whatever size is asked for.
const char* kxPrwFile::Collect(std::uint64_t size) {
  if (size == 0) return "";
  for (std::size_t done = 0; done < size;) {
    const std::size_t step = std::min<std::uint64_t>(size - done, std::max(done, chunkSize));
    if (bytes_.size() < done + step) bytes_.resize(done + step);
    if (!Read(bytes_.data() + done, step)) return nullptr;
    done += step;
  }
  return bytes_.data();
}

// Bytes.

kxBool kxPrwFile::ReadU1(char* bytes, int n) {
  if (n < 1) return kxTrue;
  const char* const source = bytes ? Take(n) : nullptr;
  if (source) std::memcpy(bytes, source, n);
  return source != nullptr;
}

kxBool kxPrwFile::ReadU1(kxArray<char>* bytes) {
  std::uint32_t n;
  const char* const source = bytes && ReadU4(&n) ? Take(n) : nullptr;
  if (source) *bytes = kxArray<char>(source, AsSize(n), 1);
  return source != nullptr;
}

kxBool kxPrwFile::WriteChar(const char* text, kxBool flag) {
  return text && (!*text || Write(text, std::strlen(text), flag));
}
kxBool kxPrwFile::WriteCharEndl(const char* text, kxBool flag) {
  return WriteChar(text, flag) && WriteChar("\r\n", flag);
}

// Indices.

int kxPrwFile::IndexWidth() const {
  kxAssert(indexWidth_ == 1 || indexWidth_ == 2 || indexWidth_ == 4);
  return indexWidth_;
}

kxBool kxPrwFile::ReadCrd(int* index) {
  const int width = IndexWidth();
  const char* bytes = index ? Take(width) : nullptr;
  if (!bytes) return kxFalse;
  *index = width == 1   ? Load<std::uint8_t>(bytes)
           : width == 2 ? Load<std::uint16_t>(bytes)
                        : Load<int>(bytes);
  return kxTrue;
}

kxBool kxPrwFile::WriteCrd(int index) { return Put(&index, IndexWidth()); }

// A list mostly ends within the window; one that doesn't is collected first.
template <class Index>
bool kxPrwFile::GetList(kxIntAry& list) {
  constexpr std::size_t width = sizeof(Index);
  std::size_t count = 0;
  for (const char* next = window_.next; (count + 1) * width <= window_.size; ++count) {
    if (Load<Index>(next) != endMark<Index>) continue;
    Append<Index>(list, Advance((count + 1) * width), count);
    return true;
  }
  std::vector<Index> stored;
  Index index = 0;
  while (Get(&index) && index != endMark<Index>) stored.push_back(index);
  Append<Index>(list, reinterpret_cast<const char*>(stored.data()), stored.size());
  return index == endMark<Index>;
}

kxBool kxPrwFile::ReadCrd(kxIntAry* list) {
  const int width = IndexWidth();
  if (!list) return kxFalse;
  if (width == 1) return GetList<std::uint8_t>(*list);
  return width == 2 ? GetList<std::uint16_t>(*list) : GetList<std::uint32_t>(*list);
}

// Each index is stored with all its bytes, and the next one overwrites those beyond the width.
kxBool kxPrwFile::WriteCrd(const kxIntAry& list) {
  const std::size_t width = IndexWidth(), size = (list.Size() + std::size_t{1}) * width;
  if (bytes_.size() < size + sizeof(int)) bytes_.resize(size + sizeof(int));
  char* next = bytes_.data();
  for (const int index : list) {
    kxAssert(index >= -1);
    std::memcpy(next, &index, sizeof index);
    next += width;
  }
  std::memcpy(next, &endMark<int>, sizeof(int));
  return Put(bytes_.data(), size);
}

// Reals.

int kxPrwFile::FloatWidth() const {
  kxAssert(floatWidth_ == 4 || floatWidth_ == 8);
  return floatWidth_;
}

template <class Value>
bool kxPrwFile::GetReals(Value& value) {
  const char* bytes = Take(realsIn<Value> * FloatWidth());
  if (bytes) Decode(bytes, floatWidth_, value);
  return bytes != nullptr;
}

template <class Array>
bool kxPrwFile::GetArray(Array& values) {
  using Value = std::remove_pointer_t<decltype(values.Data())>;
  std::uint32_t n;
  const char* bytes = ReadU4(&n) ? Take(std::uint64_t{n} * realsIn<Value> * FloatWidth()) : nullptr;
  if (!bytes) return false;
  values = Array(AsSize(n), 1);
  const int width = floatWidth_;
  for (Value& value : values) Decode(bytes, width, value);
  return true;
}

template <class Value>
bool kxPrwFile::PutReals(const Value* values, int n) {
  const int width = FloatWidth();
  const std::size_t size = static_cast<std::size_t>(n) * realsIn<Value> * width;
  if (bytes_.size() < size) bytes_.resize(size);
  char* next = bytes_.data();
  for (int i = 0; i < n; ++i) Encode(next, width, values[i]);
  return Put(bytes_.data(), size);
}

kxBool kxPrwFile::ReadFlt(double* value) { return value && GetReals(*value); }
kxBool kxPrwFile::ReadFlt(kxVector* value) { return value && GetReals(*value); }
kxBool kxPrwFile::ReadFlt(kxDoubleAry* values) { return values && GetArray(*values); }
kxBool kxPrwFile::ReadFlt(kxArray<kxVector>* values) { return values && GetArray(*values); }

kxBool kxPrwFile::WriteFlt(double value) { return PutReals(&value, 1); }
kxBool kxPrwFile::WriteFlt(const kxVector& value) { return PutReals(&value, 1); }
kxBool kxPrwFile::WriteFlt(const kxDoubleAry& values) {
  return WriteU4(values.Size()) && PutReals(values.Data(), values.Size());
}
kxBool kxPrwFile::WriteFlt(const kxArray<kxVector>& values) {
  return WriteU4(values.Size()) && PutReals(values.Data(), values.Size());
}

// Types, matrices and records.

kxBool kxPrwFile::ReadType(kxPrwElType* type, int mask) {
  unsigned char byte;
  if (!type || !ReadU1(&byte)) return kxFalse;
  *type = static_cast<kxPrwElType>(byte ? byte | mask : 0);
  return kxTrue;
}
kxBool kxPrwFile::WriteType(kxPrwElType type, int mask) { return WriteU1((type & ~mask) & 0xFF); }

kxBool kxPrwFile::ReadMat(kxMatrix* matrix) {
  if (matrix) matrix->Unit();
  return matrix != nullptr;
}
kxBool kxPrwFile::WriteMat(const kxMatrix& matrix) {
  kxAssert(matrix.IsUnit(kxCurEps().Eps0()));
  return kxTrue;
}

kxBool kxPrwFile::ReadAttr(kxPrwPtr<kxPrwAttr>* chain) {
  kxAssert(chain != nullptr);
  *chain = nullptr;
  std::uint32_t n;
  if (!ReadU4(&n)) return kxFalse;
  for (kxPrwAttr* last = nullptr; n > 0; --n) {
    const kxPrwPtr<kxPrwAttr> record = kxPrwNew<kxPrwAttr>();
    if (!record->Read(this)) return kxFalse;
    last ? last->SetNext(record) : void(*chain = record);
    last = record;
  }
  return kxTrue;
}

kxBool kxPrwFile::WriteAttr(kxPrwPtr<kxPrwAttr> chain) {
  std::uint32_t n = 0;
  for (const kxPrwAttr* record = chain; record; record = record->Next()) ++n;
  if (!WriteU4(n)) return kxFalse;
  for (kxPrwAttr* record = chain; record; record = record->Next())
    if (!record->Write(this)) return kxFalse;
  return kxTrue;
}

kxPrwPtr<kxPrwElem> kxPrwFile::ReadElem(kxPrwElType type) {
  kxPrwPtr<kxPrwElem> record = kxPrwElem::Create(type);
  if (!record) kxErrNoMemory().Throw(__FILE__, __LINE__);
  if (!record->Read(this)) return nullptr;
  return record;
}

// On disk.

kxBool kxPrwLocalFile::OpenRessourcesReading(const char* name) {
  std::FILE* const file = name ? std::fopen(name, "rbe") : nullptr;
  if (!file) return kxFalse;
  source_.reset(file, [](std::FILE* open) { std::fclose(open); });
  std::setvbuf(file, nullptr, _IONBF, 0);  // the window is the buffer
  struct stat status;
  const bool hasSize = fstat(fileno(file), &status) == 0 && S_ISREG(status.st_mode) && status.st_size > 0;
  chunkSize_ = hasSize ? std::min(status.st_size, largestChunk) : chunkSize;
  chunk_.reset();
  window_ = {};
  return kxTrue;
}

kxBool kxPrwLocalFile::CloseRessourcesReading() {
  window_ = {};
  chunk_.reset();
  source_.reset();
  return kxTrue;
}

bool kxPrwLocalFile::Refill() {
  if (!source_) return false;
  if (chunk_.use_count() != 1) chunk_.reset(new char[chunkSize_]);
  window_ = {chunk_.get(), std::fread(chunk_.get(), 1, chunkSize_, source_.get())};
  return window_.size > 0;
}

kxBool kxPrwLocalFile::Read(void* buffer, std::size_t size) {
  if (!buffer) return kxFalse;
  for (std::size_t done = 0; done < size;) {
    if (window_.size == 0 && !Refill()) {
      bytesRead_ -= done;
      return kxFalse;
    }
    const std::size_t step = std::min(size - done, window_.size);
    std::memcpy(static_cast<char*>(buffer) + done, Advance(step), step);
    done += step;
  }
  return kxTrue;
}

kxBool kxPrwLocalFile::OpenRessourcesWriting(const char* name) {
  target_ = std::make_shared<kxNewFile>(name);
  if (!target_->IsOpen()) target_.reset();
  return target_ != nullptr;
}

kxBool kxPrwLocalFile::CloseRessourcesWriting() {
  return !target_ || std::exchange(target_, nullptr)->Commit();
}

void kxPrwLocalFile::DropRessourcesWriting() { target_.reset(); }

kxBool kxPrwLocalFile::Write(const void* data, std::size_t size, kxBool) {
  if (!data || (size > 0 && !(target_ && target_->Write(data, size)))) return kxFalse;
  bytesWritten_ += size;
  return kxTrue;
}

// In memory.

kxBool kxPrwBuffer::OpenRessourcesReading(const char* block) {
  const std::size_t size = std::exchange(size_, unknownSize);
  window_ = {block, block ? size : 0};
  bytesRead_ = 0;
  return block != nullptr;
}

kxBool kxPrwBuffer::CloseRessourcesReading() {
  window_ = {};
  return kxTrue;
}

kxBool kxPrwBuffer::Read(void* buffer, std::size_t size) {
  if (!buffer || size == 0 || size > window_.size) return kxFalse;
  std::memcpy(buffer, Advance(size), size);
  return kxTrue;
}

kxModel* kxPrwBuffer::RdMdl(const char* block, std::size_t size, unsigned int* level) {
  size_ = size;
  return RdMdl(block, level);
}

kxBool kxPrwBuffer::OpenRessourcesWriting(const char*) {
  block_ = std::make_shared<Block>();
  bytesWritten_ = 0;
  Grow(firstBlockSize);
  return kxTrue;
}

void kxPrwBuffer::Grow(std::size_t size) {
  const auto capacity = static_cast<std::uint32_t>(std::bit_ceil(size));
  std::unique_ptr<char[]> bytes(new (std::nothrow) char[capacity]);
  if (!bytes) kxErrNoMemory().Throw(__FILE__, __LINE__);
  std::copy_n(block_->bytes.get(), bytesWritten_, bytes.get());
  *block_ = {std::move(bytes), capacity};
}

// The caller gets the size as an int.
kxBool kxPrwBuffer::Write(const void* data, std::size_t size, kxBool) {
  if (!data || size == 0 || !block_ || !block_->bytes || size > INT_MAX - bytesWritten_) return kxFalse;
  if (bytesWritten_ + size > block_->capacity) Grow(bytesWritten_ + size);
  std::memcpy(block_->bytes.get() + bytesWritten_, data, size);
  bytesWritten_ += size;
  return kxTrue;
}

kxBool kxPrwBuffer::WrMdl(char*& block, int& size, kxModel* model) {
  if (!WrMdl(nullptr, model) || bytesWritten_ == 0) return kxFalse;
  block = block_->bytes.release();
  size = static_cast<int>(bytesWritten_);
  return kxTrue;
}
