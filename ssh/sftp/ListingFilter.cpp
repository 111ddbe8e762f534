/*
 * Hides entries marked hidden or system unless the mode asks for them; an entry with both marks
 * needs both.
 */
#include "ssh/sftp/ListingFilter.h"

namespace SSH2 {

bool MatchesListingFilter(const SftpAttrib& entry, uint32_t mode) {
  constexpr uint32_t kSystemBit = 0x2, kHiddenBit = 0x4;
  if (!entry.Has(sftp_attr::kBits)) return true;
  return (!(entry.bits & kHiddenBit) || (mode & listing_mode::kHidden)) &&
         (!(entry.bits & kSystemBit) || (mode & listing_mode::kSystem));
}

}  // namespace SSH2
