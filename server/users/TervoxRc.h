#pragma once

#include "config/profile/VProfile.h"
#include "config/profile/VProfileStruct.h"

class IUser;

// What a user has set for himself in .tervoxrc in his home, in the syntax of the configuration
// file.
class TervoxRc : public VProfileStruct<TervoxRc> {
 public:
  // Reads the file as the user. What can't be read or isn't valid ends the reading, and what has
  // been read stays. A mask that it doesn't give is the one that the user's shell sets, or "Default
  // Umask".
  void Load(IUser& user);

  mode_t GetUmask() const;  // "Default Umask" until it is loaded
  VUnicodeString GetLang() const { return Lang; }

  static std::span<const Option> GetOptions();

  VProfile<uint32_t> Umask{L"umask", kNoUmask, {8}};
  VProfile2<VUnicodeString, VProfileSz> Lang{L"lang"};

 private:
  static constexpr uint32_t kNoUmask = UINT32_MAX;
};

// The mask that the user's login shell sets; "Default Umask" when discovery is off or fails.
mode_t ProbeUmask(IUser& user);
