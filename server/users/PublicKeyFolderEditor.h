#pragma once

#include "server/interfaces/IClientSession.h"
#include "ssh/keys/PublicKey.h"

// Adds keys to a key folder and removes them; called in the user's identity. After a failure there
// is a message for the client and one for the log, which names files.
class PublicKeyFolderEditor {
 public:
  PublicKeyFolderEditor(const VUnicodeString& folder, IClientSession& session)
      : folder_(folder), session_(session) {}

  bool AddKey(const SSH2::PublicKey& key);
  bool RemoveKey(const SSH2::PublicKey& key);

  const VReportMessageParams& GetClientMessage() const { return clientMessage_; }
  const VReportMessageParams& GetLogMessage() const { return logMessage_; }

 private:
  VUnicodeString folder_;
  IClientSession& session_;
  VReportMessageParams clientMessage_, logMessage_;
};
