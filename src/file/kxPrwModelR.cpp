// Reading a whole model from the binary model file.
#include "file/kxPrwModel.h"

kxModel* kxPrwLocalFile::RdMdl(const char*, unsigned int*) { kxNoModule(); }
