#pragma once

#include "config/profile/VProfile.h"

// The name of an account. Its secrets are never kept in the key store; once it is disabled, neither
// is the name. The configuration file sets it either way.
class ProfileCredential : public VProfile2<VUnicodeString, VProfileName> {
 public:
  using VProfile2::VProfile2;

  void SetEnabled(bool enabled) { isEnabled_ = enabled; }  // no program calls this yet

  bool LoadFromKey(VProfileKey& key) override { return isEnabled_ && VProfile2::LoadFromKey(key); }
  bool SaveToKey(VProfileKey& key) override { return !isEnabled_ || VProfile2::SaveToKey(key); }

 private:
  bool isEnabled_ = true;
};
