#include "config/profile/VProfileData.h"

VUnicodeString VProfileData::GetOptionName() const {
  VUnicodeString name = name_;
  name.Remove(L' ');
  return name;
}

bool VProfileData::HasOptionName(const VUnicodeString& name) const {
  VUnicodeString own = GetOptionName();
  if (own.CompareNoCase(name) == 0) return true;
  own.Remove(L'-');
  return own.CompareNoCase(name) == 0;
}
