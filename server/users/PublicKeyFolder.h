#pragma once

#include "Library/VUtils/system/VDirectoryIterator.h"
#include "server/interfaces/IClientSession.h"
#include "ssh/keys/KeyStore.h"

// How far up group and others may not write to the folders that hold a key folder.
struct KeyFolderChecks {
  bool folders = false;         // the folder itself and those that hold it
  bool stopAtBoundary = false;  // not the boundary, nor what holds it
};

// Reads the public keys in a folder, file by file: «*.pub» and authorized_keys. Files and folders
// that somebody else could change are refused: those that group or others may write to, and those
// that belong neither to the user nor to root.
class PublicKeyFolder {
 public:
  PublicKeyFolder(const VUnicodeString& folder, const VUnicodeString& boundary,
                  KeyFolderChecks checks, IClientSession& session);

  // The next key. True without a key when a file couldn't be read: GetLastError says why. False at
  // the end, and when the folder is not to be used.
  bool Next(std::unique_ptr<SSH2::PublicKey>& key);

  bool IsUsable() const { return isUsable_; }
  const VUnicodeString& GetCurrentName() const { return name_; }
  const VUnicodeString& GetCurrentPath() const { return path_; }
  SSH2::KeyStore* GetCurrentStore() const { return store_.Get(); }
  const VReportMessageParams& GetLastError() const { return error_; }

 private:
  VUnicodeString folder_;
  IClientSession& session_;
  VDirectoryIterator listing_;
  VUnicodeString name_, path_;
  VUnknownPointer<SSH2::KeyStore> store_;
  bool isUsable_ = true;
  VReportMessageParams error_;
};

bool PublicKeyFolderHasKeys(IClientSession& session, const VUnicodeString& folder);
bool CommonPublicKeyFolderHasKeys(IClientSession& session);

// Puts the user's name and home for the first "$USER" and the first "$HOME", in any case.
VUnicodeString ExpandUserPath(const VUnicodeString& path, IUser& user);
VUnicodeString ExpandUserPath(const VUnicodeString& path, const VUnicodeString& name,
                              const VUnicodeString& home);
// The same for a virtual root: its name may hold "$USER", its directory both.
void ExpandVirtualRootPaths(IUser& user, VUnicodeString& name, VUnicodeString& directory);

// The name of a key's file: the digits of its MD5 fingerprint and «.pub».
VUnicodeString GetKeyFileName(const SSH2::PublicKey& key);
