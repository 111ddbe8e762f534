#pragma once

#include "config/profile/VProfile.h"
#include "config/profile/VProfileStruct.h"

// What the settings store records of the installation itself.
// No program uses this yet, only its tests.
struct InstallConfig : VProfileStruct<InstallConfig> {
  VProfile2<VUnicodeString, VProfileSz> MainDirectory{L"Main Directory"};

  static std::span<const Option> GetOptions() {
    static constexpr Option kOptions[] = {{Item<&InstallConfig::MainDirectory>}};
    return kOptions;
  }
};
