// Loads a module, runs it on a file and unloads it, several times. Nothing may stay behind: no library, no
// open file. The program itself uses the C++ library, which is never unloaded and would hold a kernel that
// brought it.
#include <dlfcn.h>
#include <unistd.h>

#include <iostream>

namespace {

int LowestFreeFile() {
  const int file = dup(0);
  close(file);
  return file;
}

int Fail(const char* what) {
  std::cerr << what << "\n";
  return 1;
}

}  // namespace

int main(int, char** arguments) {
  const int file = LowestFreeFile();
  for (int round = 0; round < 3; ++round) {
    void* const module = dlopen(arguments[1], RTLD_NOW | RTLD_LOCAL);
    if (!module) return Fail(dlerror());
    const auto run = reinterpret_cast<bool (*)(const char*)>(dlsym(module, "Run"));
    if (!run || !run(arguments[2])) return Fail("the module failed");
    dlclose(module);
    if (dlopen("libZUMKernel.so.1", RTLD_NOW | RTLD_NOLOAD)) return Fail("the kernel is still loaded");
    if (LowestFreeFile() != file) return Fail("a file is still open");
  }
}
