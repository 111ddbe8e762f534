#include "server/interfaces/IInsertSessionId.h"

void IInsertSessionId::InsertSessionId(IReportMessageParams& message) const {
  message.AddFormattedInsert(L"%1!05d!", GetSessionId());
}
