#pragma once

#include "config/profile/VProfile.h"

// Options that name files. Validate tells with msg::ConfiguredPathNotValid that a file isn't there,
// and doesn't change the option. An empty one is valid.

class ProfileFilename : public VProfile2<VUnicodeString, VProfileName>,
                        public IProfileDataValidator {
 public:
  using VProfile2::VProfile2;
  bool Validate(IReportMessageParams& report) const override;  // a file that is there
};

class ProfileFilenameArray : public VProfile2<VStringArray, VProfileMultiSz>,
                             public IProfileDataValidator {
 public:
  using VProfile2::VProfile2;
  // All are files that are there; the report names the last one that isn't. No program calls this
  // yet.
  bool Validate(IReportMessageParams& report) const override;
};

class ProfilePathname : public VProfile2<VUnicodeString, VProfileName>,
                        public IProfileDataValidator {
 public:
  using VProfile2::VProfile2;
  // A directory that is there. A "%" begins a variable, which isn't checked: of «/var/log/%U», only
  // «/var/log» must be there. No program replaces such variables yet.
  bool Validate(IReportMessageParams& report) const override;
};
