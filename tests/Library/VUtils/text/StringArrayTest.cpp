/*
 * Searches, grows and serializes arrays of wide strings. Reading the serialized bytes must give
 * back an equal array, and bytes whose lengths contradict each other must be refused and leave the
 * array empty.
 */
#include <gtest/gtest.h>

#include <string>

#include "Library/VUtils/objects/VBasicBuffer.h"
#include "Library/VUtils/objects/VUnknownPointer.h"
#include "Library/VUtils/text/VStringArray.h"

using namespace std::string_literals;

TEST(StringArray, FindsAndCompares) {
  const VStringArray names = {L"Anna", L"bert"};
  EXPECT_EQ(names.Find(L"bert"), 1u);
  EXPECT_EQ(names.Find(L"anna"), VStringArray::npos);
  EXPECT_EQ(names.FindNoCase(L"anna"), 0u);
  EXPECT_TRUE(names == (VStringArray{L"Anna", L"bert"}));
  EXPECT_FALSE(names == (VStringArray{L"bert", L"Anna"}));
}

TEST(StringArray, KeepsAnElementAddedAgain) {
  VStringArray names = {L"a long enough text to live on the heap"};
  // The argument refers to an element of the array that is growing, so its text must be taken
  // before the old storage goes.
  for (int i = 0; i < 20; ++i) names.Add(names[0]);
  EXPECT_EQ(names[20], names[0]);
}

TEST(StringArray, SerializedBytes) {
  auto buffer = MakeObject<VBasicBuffer>(0);
  EXPECT_TRUE(VStringArray({L"ab", L""}).Serialize(buffer.Get()));
  // Lengths have four bytes, high byte first, and characters four bytes, low byte first. The total
  // leaves out its own field: 4 + 8 for ab and 4 for the empty text make 16.
  EXPECT_EQ(std::string(static_cast<char*>(buffer->GetData()), buffer->GetDataLength()),
            "\0\0\0\x10"
            "\0\0\0\x08"
            "a\0\0\0b\0\0\0"
            "\0\0\0\0"s);
  VStringArray read;
  EXPECT_TRUE(read.Deserialize(buffer.Get()));
  EXPECT_TRUE(read == (VStringArray{L"ab", L""}));
}

TEST(StringArray, RefusesInconsistentBytes) {
  // In the last row, 0xFFFFFFFC plus the 4 bytes of the length field is 0 in 32 bits, which would
  // slip through a check on the sum.
  for (const std::string& bytes : {
           "\0\0\0"s,                                    // no whole total
           "\0\0\0\x08\0\0\0\0"s,                        // total past the end
           "\0\0\0\x06\0\0\0\0ab"s,                      // a cut record length
           "\0\0\0\x08\0\0\0\x08"s + "a\0\0\0b\0\0\0"s,  // a record past the total
           "\0\0\0\x08\0\0\0\0\xFF\xFF\xFF\xFC"s,        // its sum wraps at 32 bits
       }) {
    const auto buffer = MakeObject<VBasicBuffer>(bytes.data(), bytes.size());
    VStringArray read = {L"old"};
    EXPECT_FALSE(read.Deserialize(buffer.Get()));
    EXPECT_TRUE(read.IsEmpty());
  }
}
