#include "config/profile/VProfileData.h"

VUnicodeString VProfileData::GetOptionName() const {
  VUnicodeString name = name_;
  name.Remove(L' ');
  return name;
}
