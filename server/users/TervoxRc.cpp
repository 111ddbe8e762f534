#include "server/users/TervoxRc.h"

#include <sys/mman.h>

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

// What stands in a user's file, in a place of our own: the parser wants a path. A file without an
// end must not hold up the session, nor may what the user does to it meanwhile.
static void CopyText(const VUnicodeString& path, VFile& copy) {
  VFile file;
  struct stat status;
  std::vector<char> text(kLongestText);
  size_t length;
  if (OpenUserFile(path, file, status) && S_ISREG(status.st_mode) &&
      file.Read(text.data(), text.size(), &length)) {
    copy.WriteAll(text.data(), length);
  }
}

void TervoxRc::Load(IUser& user) {
  VString language;
  user.GetEnvironment().Lookup("LANG", language);
  Lang.SetValue(VUnicodeString(language));
  Umask.SetValue(kNoUmask);

  VFile copy;
  copy.AttachDescriptor(memfd_create("tervoxrc", MFD_CLOEXEC));
  const VUnicodeString path = VCombinePath(user.GetHomeDirectory(/*create=*/false), L".tervoxrc");
  {
    const Impersonator identity(user);
    CopyText(path, copy);
  }
  VReportMessageParams ignored;
  ReadFile((L"/proc/self/fd/" + std::to_wstring(copy.GetDescriptor())).c_str(), ignored);

  // A path would load what the user wrote into a process of root.
  if (Lang->find(L'/') != VUnicodeString::npos) Lang.SetValue(L"");
}
