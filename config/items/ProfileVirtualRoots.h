#pragma once

#include "config/items/ProfileAccessLists.h"
#include "config/items/VirtualRoot.h"

// The virtual roots of the configuration file:
//
//   SFTPVirtualDirectories {
//     Alias "docs" { Protocol Local Directory "/srv/docs" AllowUsers{*} DenyUsers{guest} }
//     Alias "far" { Protocol SFTP
//       RemoteHost files.test RemotePort 22 RemoteUsername ann RemotePassword x RemoteDirectory "/"
//       AllowGroups{staff:perm={read,list}} }
//     Unrestricted { AllowUsers{root:home} }
//   }
//
// The parts of a root come in this order; Protocol Local may be left out. A name without
// «perm» has every permission; «home» makes the root the home of the users that it stands with.
struct VirtualRootsForm : NotStored {
  bool ParseValue(VirtualRootArray& out, const VString& text, IParser& parser,
                  IReportMessageParams& report) const;
};

class ProfileVirtualRoots : public ProfileAccessLists<VirtualRootArray, VirtualRootsForm> {
 public:
  using ProfileAccessLists::ProfileAccessLists;

  // A refused value leaves one root that no user may use: without any root, all users would see the
  // whole file system.
  bool ParseConfigValue(const VString& text, IParser& parser,
                        IReportMessageParams& report) override;
};
