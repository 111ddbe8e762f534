#include "server/interfaces/IHasSessionId.h"

void IHasSessionId::InsertSessionId(IReportMessageParams& message) const {
  message.AddFormattedInsert(L"%1!05d!", GetSessionId());
}
