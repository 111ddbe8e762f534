#pragma once

#include "server/interfaces/IClientSession.h"
#include "server/users/KeyFolderPlace.h"
#include "ssh/keys/KeyStore.h"

class PublicKeyFolder;

// Adds keys to a key folder and removes them; called in the user's identity. After a failure there
// is a message for the client and one for the log, which names files.
class PublicKeyFolderEditor {
 public:
  PublicKeyFolderEditor(const VUnicodeString& folder, IClientSession& session)
      : folder_(folder), session_(session) {}

  // Makes the folder when it is missing. Nobody else can read or change what is made.
  bool AddKey(const SSH2::PublicKey& key);
  // From every file that has it: a copy that stayed would still open the account.
  bool RemoveKey(const SSH2::PublicKey& key);

  const VReportMessageParams& GetClientMessage() const { return clientMessage_; }
  const VReportMessageParams& GetLogMessage() const { return logMessage_; }

 private:
  bool SaveKey(const SSH2::PublicKey& key);
  // From the folder's current file.
  static bool RemoveFrom(const PublicKeyFolder& folder, const SSH2::PublicKey& key);
  using Edit = bool (SSH2::KeyStore::*)(const SSH2::PublicKey&);
  static bool EditFile(const KeyFolderPlace& place, const VUnicodeString& name,
                       SSH2::KeyStore& file, Edit edit, const SSH2::PublicKey& key);

  // Each answers false.
  bool Fail(const VReportMessageParams& message);
  bool FailToOpen(const VReportMessageParams& cause);
  bool FailAtFile(uint32_t logId, const VUnicodeString& path, const VReportMessageParams& cause);

  VUnicodeString folder_;
  IClientSession& session_;
  VReportMessageParams clientMessage_, logMessage_;
};
