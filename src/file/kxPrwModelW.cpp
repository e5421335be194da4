// Writing a whole model to the binary model file.
#include "file/kxPrwModel.h"

kxBool kxPrwLocalFile::WrMdl(const char*, kxModel*) { kxNoModule(); }
