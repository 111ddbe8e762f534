#include "server/actions/SessionTriggers.h"

#include "Library/VUtils/messages/LastError.h"
#include "server/actions/Trigger.h"

void FireSessionTriggers(TriggerEvent event, IClientSession& session,
                         const TriggerFileTransferredList* files) {
  const auto config = session.GetConfig();
  const TriggerGroup triggers = config->GetTriggers(event);
  if (triggers.empty()) return;

  const int error = VGetLastError();
  TriggerSubstitutions substitutions;
  substitutions.SetTimeNow();
  substitutions.SetSource(session.GetClientAddress().Get());
  substitutions.SetUser(*session.GetUser(), *config);
  VUnicodeString protocols = session.GetProtocolNames();
  protocols.MakeLower();  // as in triggers for files
  substitutions.SetProtocol(protocols);
  if (files) substitutions.SetTransferredFiles(*files, *config);

  VLogEvent record(topic::kAuthentication);
  session.SetLogEventInfo(record);
  for (const TriggerInfo& trigger : triggers) {
    Trigger::Fire(event, trigger, session.GetTriggerQueue(), record, substitutions);
  }
  VSetLastError(error);
}
