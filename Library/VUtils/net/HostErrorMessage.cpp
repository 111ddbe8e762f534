#include "Library/VUtils/net/HostErrorMessage.h"

#include <netdb.h>

#include "Library/VUtils/net/NetMessages.h"

void SetHostErrorMessage(IReportMessageParams* status, const char* file, uint32_t line) {
  const int code = h_errno;
  switch (code) {
    case HOST_NOT_FOUND:
      return status->Reset(msg::HostNotFound);
    case TRY_AGAIN:
      return status->Reset(msg::HostNotFoundOrServerFailed);
    case NO_RECOVERY:
      return status->Reset(msg::NameServerRefused);
    case NO_DATA:
      return status->Reset(msg::HostHasNoAddress);
  }
  status->Reset(msg::UnexpectedSocketError);
  status->AddFormattedInsert(L"%1!d!", static_cast<uint64_t>(code));
  status->AddInsert(VUnicodeString(file).c_str());
  status->AddFormattedInsert(L"%1!d!", line);
}
