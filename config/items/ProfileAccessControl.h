#pragma once

#include "config/items/AccessListText.h"
#include "config/items/ProfileAccessLists.h"

// Who may use what. The option names rights and for each of them lists of users and groups:
//
//   AccessControl { login{ AllowUsers{*} }, shell{ AllowGroups{admins} DenyUsers{guest} } }
//
// Rights that it doesn't name are refused to everybody; «{}» refuses all.

// The rights of "Access Control".
namespace access_type {
enum : uint32_t {
  kLogin = 0x1,
  kShell = 0x2,
  kSftp = 0x4,
  kPortForwarding = 0x8,
  kRemotePortForwarding = 0x10,
  kRemoteExecution = 0x20,
  kScp = 0x40,
  kFtps = 0x80,
  kHttps = 0x100,
  kFileTransfers = kSftp | kScp | kFtps | kHttps,
  kAll = 0x1FF,
};
}  // namespace access_type

// The rights of "SFTP Command Control": requests that would change something.
namespace sftp_command {
enum : uint32_t {
  kSetStat = 0x1,
  kFSetStat = 0x2,
  kRmdir = 0x4,
  kRemove = 0x8,
  kRename = 0x10,
  kLink = 0x20,
  kAll = 0x3F,
};
}  // namespace sftp_command

// A command's name as refusals have it, «RENAME»; empty for an unknown one.
VUnicodeString SftpOperationName(uint32_t command);

struct AccessRightsForm : NotStored {
  std::span<const RightWord> words;
  uint32_t unknownWord;  // the message for a word that isn't among them
  uint32_t needed = 0;   // -t always warns if nobody has one of these
  uint32_t usual = 0;    // an option that allows none of these has probably forgotten them

  bool ParseValue(AccessControlList& out, const VString& text, IParser& parser,
                  IReportMessageParams& report) const;

 private:
  void WarnOfRightsForNobody(const AccessControlList& list, uint32_t expected,
                             const IParser& parser) const;
};

class ProfileAccessControl : public ProfileAccessLists<AccessControlList, AccessRightsForm> {
 public:
  // Everybody may do everything but forward remote ports.
  explicit ProfileAccessControl(const wchar_t* name);
};

class ProfileSftpCommandControl : public ProfileAccessLists<AccessControlList, AccessRightsForm> {
 public:
  explicit ProfileSftpCommandControl(const wchar_t* name);  // everybody may do everything
};
