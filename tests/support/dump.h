// A stable text of everything in a model, so that two states can be compared: EXPECT_EQ(Dump(model), before)
// shows what differs, line by line.
//
// It has the ID counters, the attributes with their values, the rings from their heads on, the links, the
// geometry with what shares it, and the contents of the index. It leaves out the history and the marks of
// operations.
#pragma once

#include <gtest/gtest.h>

#include <string>

#include "element/kxModel.h"

std::string Dump(const kxModel* model);

// A trial and a return to a mark leave the ID counters raised until the next close, undo or redo.
std::string WithoutCounters(std::string dump);

// Whether two texts agree but for rounding, as that of a transform and its inverse.
testing::AssertionResult AreNear(const std::string& a, const std::string& b, double tol = 1e-10);
