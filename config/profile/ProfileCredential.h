#pragma once

#include "config/profile/VProfile.h"

// The name of an account. The key store can be kept from holding it; the configuration file sets it
// all the same.
class ProfileCredential : public VProfile2<VUnicodeString, VProfileName> {
 public:
  using VProfile2::VProfile2;

  // Whether the key store holds the name. No program calls this yet.
  void SetEnabled(bool enabled) { isEnabled_ = enabled; }

  bool LoadFromKey(VProfileKey& key) override { return isEnabled_ && VProfile2::LoadFromKey(key); }
  bool SaveToKey(VProfileKey& key) override { return !isEnabled_ || VProfile2::SaveToKey(key); }

 private:
  bool isEnabled_ = true;
};
