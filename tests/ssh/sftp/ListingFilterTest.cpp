/*
 * Checks in which listing modes an entry with given attribute bits is shown.
 */
#include "ssh/sftp/ListingFilter.h"

#include <gtest/gtest.h>

using namespace SSH2;

// Mode bit 1 shows entries marked 0x4 and mode bit 2 those marked 0x2, so 0x6 needs mode 3. In
// version 4, or without kBits, the bits hide nothing.
TEST(ListingFilterTest, HidesOnlyWhatAServerHasMarked) {
  const struct {
    uint32_t version, flags, bits;
    const char* listedInModes;
  } cases[] = {
      {5, sftp_attr::kBits, 0x1, "0123"}, {5, sftp_attr::kBits, 0x4, "13"},
      {6, sftp_attr::kBits, 0x2, "23"},   {6, sftp_attr::kBits, 0x6, "3"},
      {4, sftp_attr::kBits, 0x6, "0123"}, {6, 0, 0x6, "0123"},
  };
  for (const auto& test : cases) {
    SftpAttrib entry(test.version);
    entry.flags = test.flags;
    entry.bits = test.bits;
    std::string modes;
    for (uint32_t mode = 0; mode <= listing_mode::kEverything; ++mode) {
      if (MatchesListingFilter(entry, mode)) modes += std::to_string(mode);
    }
    EXPECT_EQ(modes, test.listedInModes);
  }
}
