#pragma once

#include "config/profile/VProfile.h"

// The name of an account, which can be kept out of the settings store. The configuration file sets
// it all the same.
class ProfileCredential : public VProfile2<VUnicodeString, VProfileName> {
 public:
  using VProfile2::VProfile2;

  // Whether the settings store holds the name. No program calls this yet.
  void SetStored(bool isStored) { isStored_ = isStored; }

  bool LoadFromKey(VProfileKey& key) override { return isStored_ && VProfile2::LoadFromKey(key); }
  bool SaveToKey(VProfileKey& key) override { return !isStored_ || VProfile2::SaveToKey(key); }

 private:
  bool isStored_ = true;
};
