#pragma once

#include <sys/types.h>

#include <optional>

#include "config/profile/VProfile.h"
#include "config/profile/VProfileStruct.h"

class IUser;

// A mask for new files: octal, 0 to 0777, and nothing else in the value.
struct UmaskForm : VProfileDword<uint32_t> {
  bool ParseValue(uint32_t& out, const VString& text, IParser& parser,
                  IReportMessageParams& report) const;
};

// A user's own settings, from .tervoxrc in the home, in the syntax of the configuration file.
class TervoxRc : public VProfileStruct<TervoxRc> {
 public:
  // Reads the file as the user, up to the first error; the values before that stay. Throws as
  // Impersonator does.
  void Load(IUser& user);

  std::optional<mode_t> GetUmask() const {
    return Umask == kNoUmask ? std::nullopt : std::optional<mode_t>(Umask);
  }
  VUnicodeString GetLang() const { return Lang; }  // the name of a locale, or empty

  static std::span<const Option> GetOptions();

  VProfile2<uint32_t, UmaskForm> Umask{L"umask", kNoUmask};
  VProfile2<VUnicodeString, VProfileSz> Lang{L"lang"};

 private:
  static constexpr uint32_t kNoUmask = UINT32_MAX;
};
