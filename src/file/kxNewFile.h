// Writing a file so that a failure loses nothing.
#pragma once

#include <cstddef>
#include <cstdio>
#include <string>

#include "foundation/kxList.h"

// A string that raises kxErrNoMemory when there is no room for it.
using kxPath = std::basic_string<char, std::char_traits<char>, kxAllocator<char>>;

// The new content of a file. It is written beside the target and takes its place only when Commit has found
// it whole; otherwise it is removed again, and the target stays as it was. A symbolic link is followed, and
// the target's permissions and access list are kept. Where its owner or group can't be, the list names them,
// so that nobody's rights change. A target that is no regular file (a pipe, a device) is written in place.
//
//   kxNewFile file(path);
//   return file.Write(bytes, size) && file.Commit();
class kxNewFile {
 public:
  explicit kxNewFile(const char* path);
  kxNewFile(const kxNewFile&) = delete;
  kxNewFile& operator=(const kxNewFile&) = delete;
  ~kxNewFile();

  bool IsOpen() const { return file_ != nullptr; }
  bool Write(const void* data, std::size_t size);
  bool Commit();  // false too when a Write has failed

 private:
  int CreateDraft(unsigned permissions);
  void Open(int file);

  std::FILE* file_ = nullptr;
  kxPath target_;
  kxPath draft_;  // the file beside the target, while it exists
};
