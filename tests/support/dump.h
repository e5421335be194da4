// A stable text of everything in a model, so that two states can be compared: EXPECT_EQ(Dump(model), before)
// shows what differs, line by line.
//
// It has the ID counters, the attributes with their values, the rings from their heads on, the links, the
// geometry with what shares it, and the contents of the index. It leaves out the history and the marks of
// operations.
#pragma once

#include <string>

#include "element/kxModel.h"

std::string Dump(const kxModel* model);
