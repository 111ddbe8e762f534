#include "server/users/TervoxRc.h"

#include "Library/VUtils/system/Paths.h"
#include "Library/VUtils/text/NumberText.h"
#include "config/ServerConfig.h"
#include "server/interfaces/RunAs.h"
#include "server/users/UserFile.h"

static constexpr size_t kLongestText = 65'536;

bool UmaskForm::ParseValue(uint32_t& out, const VString& text, IParser& parser,
                           IReportMessageParams& report) const {
  uint32_t mask;
  if (!VParseUInt32(text.c_str(), &mask, 8) || mask > 0777) {
    return parser.Fail(report, VReportMessageParams(EINVAL));
  }
  out = mask;
  return true;
}

std::span<const TervoxRc::Option> TervoxRc::GetOptions() {
  static constexpr Option kOptions[] = {
      {Item<&TervoxRc::Umask>},
      {Item<&TervoxRc::Lang>},
  };
  return kOptions;
}

// Reads no more than kLongestText, as the user may have made the file huge.
static ConfigText ReadUserText(const VUnicodeString& path) {
  VFile file;
  struct stat status;
  std::vector<char> text(kLongestText);
  size_t length = 0;
  if (OpenUserFile(path, file, status) && S_ISREG(status.st_mode)) {
    file.Read(text.data(), text.size(), &length);
  }
  return {path, VString(text.data(), length)};
}

void TervoxRc::Load(IUser& user) {
  VString language;
  user.GetEnvironment().Lookup("LANG", language);
  Lang.SetValue(VUnicodeString(language));
  Umask.SetValue(kNoUmask);

  const VUnicodeString path = VCombinePath(user.GetHomeDirectory(/*create=*/false), L".tervoxrc");
  const ConfigText text = [&] {
    const Impersonator identity(user);
    return ReadUserText(path);
  }();
  VReportMessageParams ignored;
  ReadFile(text, ignored);

  // The C library also takes a path as the name of a locale. Root's process would then load one
  // that the user has written.
  if (Lang->find(L'/') != VUnicodeString::npos) Lang.SetValue(L"");
}
