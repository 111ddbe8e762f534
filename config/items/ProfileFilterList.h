#pragma once

#include "config/filters/ConnectionFilterList.h"
#include "config/filters/DenyHostsWhiteList.h"
#include "config/profile/VProfile.h"

// Lists of filter entries. The configuration file has them as blocks (FilterBlock.h), the item and
// the settings store as the texts of the entries.

struct FilterListForm : VProfileMultiSz {
  bool hasPort;

  bool ParseValue(VStringArray& out, const VString& text, IParser& parser,
                  IReportMessageParams& report) const;
};

// The entries of a connection filter or, with ports, of a port-forward filter.
class ProfileFilterList : public VProfile2<VStringArray, FilterListForm>,
                          public IProfileDataValidator {
 public:
  ProfileFilterList(const wchar_t* name, const VStringArray& entries, bool hasPort)
      : VProfile2(name, entries, {{}, hasPort}) {}

  // Leaves out invalid entries, and logs each with `message`: msg::ConnectionFilterNotValid or
  // msg::PortForwardFilterNotValid.
  ConnectionFilterList CreateFilterList(uint32_t message) const;
  // False for an invalid entry, which only the settings store can hold. The configuration is then
  // refused: if the entry was left out, clients that it is to deny would get in.
  bool Validate(IReportMessageParams& report) const override;
};

struct WhiteListForm : VProfileMultiSz {
  bool ParseValue(VStringArray& out, const VString& text, IParser& parser,
                  IReportMessageParams& report) const;
};

class ProfileDenyHostsWhiteList : public VProfile2<VStringArray, WhiteListForm> {
 public:
  using VProfile2::VProfile2;

  DenyHostsWhiteList CreateWhiteList() const;  // leaves out and logs invalid entries
};
