// Records of free curves and surfaces.
#pragma once

#include <gtest/gtest.h>

#include <algorithm>
#include <memory>
#include <string>

#include "foundation/kxCommon.h"

template <class Shape>
std::string RecordOf(const Shape& shape, kxBool asText) {
  int len = 0;
  const std::unique_ptr<char[]> record(shape.Encode(asText, &len));
  return std::string(record.get(), len);
}

// A shape's record, as text and binary, is read as far as it goes and gives the same record again; of a
// record that is cut short nothing is used, and the shape is left empty.
template <class Shape>
void ExpectReadsBack(const Shape& shape) {
  for (const kxBool asText : {kxFalse, kxTrue}) {
    const std::string record = RecordOf(shape, asText);
    const int len = record.size();
    EXPECT_LE(len, shape.MaxLen(asText));
    std::string input = record + (asText ? "\n" : "x");
    int used = 0;
    Shape read;
    read.Decode(asText, input.data(), len + 1, &used);
    EXPECT_EQ(used, len);
    EXPECT_EQ(RecordOf(read, asText), record);
    EXPECT_EQ(read.IsCano(nullptr, nullptr, kxTrue), shape.IsCano(nullptr, nullptr, kxTrue));

    for (int cut = 0; cut < len; ++cut) {
      const std::unique_ptr<char[]> part(new char[cut]);
      std::copy_n(record.data(), cut, part.get());
      used = -1;
      read.Decode(asText, part.get(), cut, &used);
      EXPECT_EQ(used, 0) << cut;
      EXPECT_EQ(RecordOf(read, kxTrue), RecordOf(Shape(), kxTrue)) << cut;
    }
  }
}
