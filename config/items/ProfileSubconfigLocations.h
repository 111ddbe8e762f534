#pragma once

#include "config/filters/ConnectionFilterListEntry.h"
#include "config/items/NotStored.h"
#include "config/profile/VProfile.h"

// Configuration files that are laid over the daemon's for clients of certain addresses, which are
// called locations:
//
//   SubconfigurationNetworkMap { {IP 192.168.1.20, /etc/sub/lab.conf},
//                                {Netmask 10.0.0.0/8, /etc/sub/intranet.conf} }
struct SubconfigLocationInfo {
  // Nothing for an invalid entry.
  static std::optional<SubconfigLocationInfo> Create(const VUnicodeString& text);

  ConnectionFilterListEntry clients;
  VUnicodeString path;
  // For SubconfigMapEdits.h, which no program uses yet. Not compared.
  int32_t position = -1;
  VUnicodeString subkeyName{};

  bool operator==(const SubconfigLocationInfo& other) const {
    return clients.GetText() == other.clients.GetText() && path == other.path;
  }
};
using SubconfigLocationArray = std::vector<SubconfigLocationInfo>;

// The file of the first entry that matches, else empty.
VUnicodeString FindLocationSubconfig(const SubconfigLocationArray& map,
                                     const IInternetAddress* client);

struct SubconfigLocationsForm : NotStored {
  bool ParseValue(SubconfigLocationArray& out, const VString& text, IParser& parser,
                  IReportMessageParams& report) const;
};
using ProfileSubconfigLocations = VProfile2<SubconfigLocationArray, SubconfigLocationsForm>;
