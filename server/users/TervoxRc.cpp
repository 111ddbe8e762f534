#include "server/users/TervoxRc.h"

#include <fcntl.h>
#include <sys/mman.h>
#include <unistd.h>

#include "Library/VUtils/system/Paths.h"
#include "Library/VUtils/system/Retry.h"
#include "Library/VUtils/system/VFile.h"
#include "Library/VUtils/text/Encoding.h"
#include "Library/VUtils/text/NumberText.h"
#include "config/ServerConfig.h"
#include "server/interfaces/RunAs.h"
#include "server/users/UmaskProbe.h"
#include "server/users/UserLog.h"
#include "server/users/UserMessages.h"

static constexpr off_t kLongestFile = 65'536;

// Text of digits only; VParseUInt32 would take blanks and a sign as well.
bool UmaskForm::ParseValue(uint32_t& out, const VString& text, IParser& parser,
                           IReportMessageParams& report) const {
  uint32_t mask;
  if (text.PrefixInSet("01234567").length() != text.length() ||
      !VParseUInt32(text.c_str(), &mask, 8) || mask > 0777) {
    return parser.Fail(report, VReportMessageParams(EINVAL));
  }
  out = mask;
  return true;
}
