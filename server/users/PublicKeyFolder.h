#pragma once

#include <sys/stat.h>

#include "Library/VUtils/system/VDirectoryIterator.h"
#include "server/interfaces/IClientSession.h"
#include "server/users/KeyFolderPlace.h"
#include "server/users/UserPaths.h"
#include "ssh/keys/KeyStore.h"

// How a key folder is checked. Its files must always be safe from other users.
struct KeyFolderChecks {
  bool checksFolders = false;    // the folder and those above it must be safe, too
  VUnicodeString boundary = {};  // the checks stop before this folder; empty: they go up to "/"
  bool isCommon = false;         // any account may own the files of "Common Public Key Folder"
};

// Reads the public keys in a folder, file by file: «*.pub» and authorized_keys. Certificates are
// skipped. A file or folder that another user could change is refused, and logged: one that is
// writable by the group or others or, unless the folder is the common one, that belongs to neither
// the user nor root.
class PublicKeyFolder {
 public:
  PublicKeyFolder(const VUnicodeString& folder, IClientSession& session,
                  const KeyFolderChecks& checks = {});

  // If this file exists, Next reads it first.
  void BeginWith(const VUnicodeString& name);

  // Gets the next key. For a file that can't be read, returns true without a key, and GetLastError
  // says why. False at the end of the folder, and if the folder is refused.
  bool Next(std::unique_ptr<SSH2::PublicKey>& key);

  bool IsUsable() const { return isUsable_; }
  // Whether a folder, a file or a line that may hold keys was refused. Then the user may have keys
  // already, so the server doesn't save the first one that a client offers. The file of BeginWith
  // doesn't count if others could write to it: the offered key would replace it.
  bool HasRefused() const { return hasRefused_; }
  const VUnicodeString& GetCurrentName() const { return name_; }
  const VUnicodeString& GetCurrentPath() const { return path_; }  // for messages
  const KeyFolderPlace& GetPlace() const { return place_; }
  SSH2::KeyStore* GetCurrentStore() const { return store_.Get(); }
  const VReportMessageParams& GetLastError() const { return error_; }

 private:
  // Checks this folder and those above it, and logs a fault. Folders and files may be writable by
  // the user's own group if the user is its only member, as on Debian.
  bool IsPathSafe(const VUnicodeString& folder) const;
  bool FollowLinks(VUnicodeString& file) const;  // false if another user could change a link
  enum class Fault { None, Writable, OfOtherUser };
  Fault FindFault(struct stat status) const;
  bool IsOfOtherUser(uid_t owner) const;
  bool MayBeOtherUsersLink(const VUnicodeString& path) const;
  bool MoveToNextFile();
  bool MoveTo(const VUnicodeString& name);
  void Log(const VReportMessageParams& message) const;

  const VUnicodeString folder_;
  const UserPointer user_;
  const KeyFolderChecks checks_;
  KeyFolderPlace place_;
  VDirectoryIterator listing_;
  VUnicodeString first_;
  bool isFirstNext_ = false;
  VUnicodeString name_, path_;
  SSH2::KeyStorePointer store_;
  bool isUsable_ = true, hasRefused_ = false;
  VReportMessageParams error_;
};

// Whether the key is a certificate of OpenSSH's. These are skipped: their keys alone would have
// none of the certificate's limits.
bool IsCertificate(const SSH2::PublicKey& key);

// Whether the user's key folder, or the common one, has a key that can be read. No program uses
// this yet.
bool PublicKeyFolderHasKeys(IClientSession& session, const VUnicodeString& folder);
bool CommonPublicKeyFolderHasKeys(IClientSession& session);

// The name of a key's file: the digits of its MD5 fingerprint and «.pub».
VUnicodeString GetKeyFileName(const SSH2::PublicKey& key);
