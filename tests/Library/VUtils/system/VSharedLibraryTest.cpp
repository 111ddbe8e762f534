/*
 * Loads a symbol from one library path or the other and compares the message returned and the
 * function that the pointer holds afterwards.
 */
#include "Library/VUtils/system/VSharedLibrary.h"

#include <gtest/gtest.h>

#include "Library/VUtils/system/SystemMessages.h"

namespace {

constexpr wchar_t kPresent[] = L"libm.so.6", kAbsent[] = L"/nonexistent/lib.so";

// Shows that a pointer was left alone: it gives -1 for 9, where sqrt gives 3.
double Untouched(double) {
  return -1;
}

TEST(VSharedLibraryTest, BindsWhatIsThereAndNamesWhatIsNot) {
  using enum VLibrarySymbol::Flags;
  const struct {
    const wchar_t *path, *otherPath;
    const char* name;
    int flags;
    uint32_t status;
    double ofNine;
  } cases[] = {
      {kPresent, nullptr, "sqrt", kRequired, 0, 3},
      {kPresent, nullptr, "sqrt", kKeepIfSet, 0, -1},
      {kPresent, nullptr, "nothing", kOptional, 0, -1},
      {kPresent, kAbsent, "nothing", kRequired, msg::LibrarySymbolNotLoaded, -1},
      {kAbsent, nullptr, "sqrt", kOptional, 0, -1},
      {kAbsent, kAbsent, "sqrt", kRequired, msg::LibraryNotLoaded, -1},
      {kAbsent, kPresent, "sqrt", kRequired, 0, 3},
      {kAbsent, kPresent, "sqrt", kOptional, 0, 3},
  };
  for (const auto& test : cases) {
    SCOPED_TRACE(&test - cases);
    double (*function)(double) = Untouched;
    const VLibrarySymbol symbols[] = {{&function, test.name, test.flags}};
    // When the first library is missing the second is used, for optional symbols as well; only a
    // required symbol still missing gives a message.
    EXPECT_EQ(VLoadSharedLibrary(test.path, symbols, test.otherPath).GetMessageId(), test.status);
    EXPECT_EQ(function(9), test.ofNine);
  }
}

}  // namespace
