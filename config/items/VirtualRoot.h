#pragma once

#include <vector>

#include "Library/VUtils/text/VStringArray.h"
#include "config/accounts/AccessControlList.h"

// The rights of a virtual root's access list. Every operation on a path inside the root asks for
// those that it needs. The configuration names them by permissions, each of which brings several:
// see VirtualRoot.cpp.
namespace root_right {
enum : uint32_t {
  kUse = 0x1,  // to see the root at all; every entry has it, so a deny entry hides the root
  kReadFile = 0x2,
  kCreateFile = 0x4,
  kWriteFile = 0x8,
  kReadAttributes = 0x10,
  kChangeAttributes = 0x20,
  kListDirectory = 0x40,
  kCreateDirectory = 0x80,
  kDeleteDirectory = 0x100,
  kReadVolumeInformation = 0x200,
  kDeleteFile = 0x400,
  kReadLinkAttributes = 0x800,
  kReadLink = 0x1000,
  kCreateLink = 0x2000,
  kCanonicalizePath = 0x4000,
  kReadFreeSpace = 0x8000,
  kAll = 0xFFFF,
  kHome = 0x10000,  // the root is the user's home; asked for once, when a session begins
};
}  // namespace root_right

// The rights that permissions bring: «read» or «r», «write» or «w», «deletefile» or «df», «list» or
// «l», «create» or «c», «deletedir» or «dd», «all», «allfile» and «alldir», in upper or lower case.
// False for another word.
bool PermissionSetToRights(const VStringArray& permissions, uint32_t& rights);

// A directory that users see at the top of the file system, here or on another SFTP server.
struct VirtualRoot {
  enum class Protocol {
    Local = 0,
    Sftp = 1,
    // A folder that the HTTPS daemon serves to everybody. No configuration can set this yet.
    AnonymousFile = 2,
  };

  AccessControlList accessList;
  Protocol protocol = Protocol::Local;
  VUnicodeString alias;      // its name for clients; may hold $USER
  VUnicodeString directory;  // of a local root; may hold $USER and $HOME

  // Where an Sftp root lies, and how its server is reached.
  struct Remote {
    VUnicodeString host;
    uint16_t port = 22;
    VUnicodeString username;
    VUnicodeString password{L"", StringMode::Secure};
    VUnicodeString directory;  // may hold $USER and $HOME

    VString Describe(const VString& path) const;  // for people, and to tell files apart

    // No configuration can set these fields yet.

    VUnicodeString authenticationMethods = L"password,publickey";
    VUnicodeString keyStore;
    bool usePassphrase = false;
    VUnicodeString passphrase{L"", StringMode::Secure};

    // Empty lists stand for the SSH library's own, sizes of 0 for those in RemoteLogin.cpp.
    VUnicodeString keyExchangeMethods;
    VUnicodeString ciphers;
    VUnicodeString macs;
    VUnicodeString hostKeyAlgorithms;
    int32_t minimumGroupSize = 0;  // in bits
    int32_t preferredGroupSize = 0;
    int32_t debugLevel = 5;

    bool operator==(const Remote&) const = default;
    bool IsOnServerOf(const Remote& other) const {
      return host.CompareNoCase(other.host) == 0 && port == other.port;
    }
  } remote;

  // The root names no directory: its users get the whole file system.
  bool IsUnrestricted() const;
  // For an Sftp root, «sftp://files.example//pub» for the folder «/pub». No program calls this yet.
  VUnicodeString GetDisplayName() const;

  bool operator==(const VirtualRoot&) const = default;
};

// Sessions set the roots up in the order of the array. Without any root, users have the whole file
// system.
using VirtualRootArray = std::vector<VirtualRoot>;

std::vector<AccessControlList*> GetAccessLists(VirtualRootArray& roots);
