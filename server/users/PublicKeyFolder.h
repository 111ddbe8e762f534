#pragma once

#include <sys/stat.h>

#include "Library/VUtils/system/VDirectoryIterator.h"
#include "server/interfaces/IClientSession.h"
#include "server/users/KeyFolderPlace.h"
#include "server/users/UserPaths.h"
#include "ssh/keys/KeyStore.h"

// Whether a key folder, and the folders that hold it, must be safe as well as its files.
struct KeyFolderChecks {
  bool folders = false;
  VUnicodeString boundary = {};  // from there on upwards they needn't; empty: up to the root
  bool isCommon = false;         // the administrator's, who may have given it to any account
};

// Reads the public keys in a folder, file by file: «*.pub» and authorized_keys. Certificates are
// passed over. What somebody else could change is refused, and logged: a file or folder that group
// or others may write to or, unless the folder is the common one, that belongs neither to the user
// nor to root.
class PublicKeyFolder {
 public:
  PublicKeyFolder(const VUnicodeString& folder, IClientSession& session,
                  const KeyFolderChecks& checks = {});

  // Reads this file before the others, if there is one.
  void BeginWith(const VUnicodeString& name);

  // The next key. True without a key when a file couldn't be read: GetLastError says why. False at
  // the end, when the folder is not to be used, and once the session ends.
  bool Next(std::unique_ptr<SSH2::PublicKey>& key);

  bool IsUsable() const { return isUsable_; }
  // Whether there was something that may hold keys, and wasn't to be used.
  bool HasRefused() const { return hasRefused_; }
  const VUnicodeString& GetCurrentName() const { return name_; }
  const VUnicodeString& GetCurrentPath() const { return path_; }  // as people know it
  const KeyFolderPlace& GetPlace() const { return place_; }
  SSH2::KeyStore* GetCurrentStore() const { return store_.Get(); }
  const VReportMessageParams& GetLastError() const { return error_; }

 private:
  // This one and those above; else it is logged. They may be open to a group in which the user is
  // alone, as he has one on Debian, and so may his files.
  bool AreSafe(const VUnicodeString& folders) const;
  bool FollowLinks(VUnicodeString& file) const;  // false where that isn't safe
  enum class Fault { None, Writable, OfStranger };
  Fault FindFault(struct stat status) const;
  bool IsOfStranger(uid_t owner) const;
  bool MayBeStrangersLink(const VUnicodeString& path) const;
  bool MoveToNextFile();
  bool MoveTo(const VUnicodeString& name);
  void Log(const VReportMessageParams& message) const;

  const VUnicodeString folder_;
  const IClientSession& session_;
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

// Of OpenSSH. It stands for no key here, which alone would have none of its limits.
bool IsCertificate(const SSH2::PublicKey& key);

// Whether the user has a key that can be read: in his own folder, in his identity, or in the common
// one. No program calls this yet.
bool PublicKeyFolderHasKeys(IClientSession& session, const VUnicodeString& folder);
bool CommonPublicKeyFolderHasKeys(IClientSession& session);  // no program calls this yet

// The name of a key's file: the digits of its MD5 fingerprint and «.pub».
VUnicodeString GetKeyFileName(const SSH2::PublicKey& key);
