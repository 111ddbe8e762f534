#pragma once

#include "server/interfaces/IClientSession.h"
#include "server/users/KeyFolderPlace.h"
#include "ssh/keys/KeyStore.h"

class PublicKeyFolder;

// Adds keys to a key folder and removes them. Callers work as the user. After a failure there are
// two messages: one for the client, and one for the log, which names files.
class PublicKeyFolderEditor {
 public:
  PublicKeyFolderEditor(const VUnicodeString& folder, IClientSession& session)
      : folder_(folder), session_(session) {}

  // Creates the folder if it is missing. The folder and the file are accessible to the user alone.
  bool AddKey(const SSH2::PublicKey& key);
  // Removes the key from all files, as each copy opens the account.
  bool RemoveKey(const SSH2::PublicKey& key);

  const VReportMessageParams& GetClientMessage() const { return clientMessage_; }
  const VReportMessageParams& GetLogMessage() const { return logMessage_; }

 private:
  bool SaveKey(const SSH2::PublicKey& key);
  // Removes the key from the folder's current file.
  static bool RemoveFrom(const PublicKeyFolder& folder, const SSH2::PublicKey& key);
  using Edit = bool (SSH2::KeyStore::*)(const SSH2::PublicKey&);
  static bool EditFile(const KeyFolderPlace& place, const VUnicodeString& name,
                       SSH2::KeyStore& file, Edit edit, const SSH2::PublicKey& key);

  // These store the messages, and return false.
  bool Fail(const VReportMessageParams& message);
  bool FailToOpen(const VReportMessageParams& cause);
  bool FailAtFile(uint32_t logId, const VUnicodeString& path, const VReportMessageParams& cause);

  VUnicodeString folder_;
  IClientSession& session_;
  VReportMessageParams clientMessage_, logMessage_;
};
