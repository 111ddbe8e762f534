#include "server/vfs/ListingLine.h"

#include <cwchar>

#include "Library/VUtils/text/FormatText.h"

using namespace SSH2;

// A mode without type bits, such as plain 0644, gives the question mark.
static wchar_t GetTypeLetter(uint32_t mode) {
  switch (mode & S_IFMT) {
    case S_IFIFO:
      return L'p';
    case S_IFCHR:
      return L'c';
    case S_IFDIR:
      return L'd';
    case S_IFBLK:
      return L'b';
    case S_IFREG:
      return L'-';
    case S_IFLNK:
      return L'l';
    case S_IFSOCK:
      return L'=';
    default:
      return L'?';
  }
}

static std::wstring FormatMode(uint32_t mode) {
  std::wstring text(1, GetTypeLetter(mode));
  // Bits 8, 7 and 6 leave remainders 2, 1 and 0, which pick r, w and x; so 0644 becomes rw-r--r--.
  // Setuid, setgid and sticky bits aren't shown.
  for (int bit = 8; bit >= 0; --bit) text += mode & (1u << bit) ? L"xwr"[bit % 3] : L'-';
  return text;
}

static std::wstring FormatDate(const SftpAttrib& attributes, uint32_t options) {
  constexpr int64_t kHalfYear = 15'768'000;
  // As wide as a full date: «Jan 05, 2024 13:45» has 18 characters.
  const std::wstring none(18, L' ');
  const time_t time = attributes.modifyTime.seconds;
  tm calendar;
  if (!attributes.Has(sftp_attr::kModifyTime) || !localtime_r(&time, &calendar)) return none;
  // Half a year is 182.5 days. A file 10 days old shows its time, one 200 days old its year, and
  // so does one dated equally far in the future. Both endings take six characters, which keeps the
  // names aligned.
  const int64_t age = VFileTimeToTime(VGetSystemTimeAsFileTime()) - time;
  const std::wstring day = options & listing_line::kPlainDay ? L"%b %e" : L"%b %d";
  const std::wstring format = day + (options & listing_line::kFullDate ? L", %Y %H:%M"
                                     : std::abs(age) < kHalfYear       ? L" %H:%M"
                                                                       : L"  %Y");
  wchar_t text[64];
  const size_t length = wcsftime(text, std::size(text), format.c_str(), &calendar);
  // wcsftime returns 0 if the text doesn't fit, and the buffer's content is then undefined.
  return length > 0 ? std::wstring(text, length) : none;
}

VUnicodeString FormatListingLine(const VUnicodeString& name, const SftpAttrib& attributes,
                                 uint32_t options) {
  std::wstring line;
  if (options & listing_line::kColumns) {
    // FTP clients find the columns by the blanks between them, and groups may be called «domain
    // users». An id without an account is called «1234@{UID}», and shown as a number.
    const auto getAccount = [&](const VUnicodeString& account) {
      if (!attributes.Has(sftp_attr::kOwnerGroup)) return VUnicodeString(L"nobody");
      VUnicodeString name = SftpLocalName(account);
      if (const int unnamed = name.Find(L"@{"); unnamed != -1) name = name.Left(unnamed);
      name.Replace(L' ', L'_');
      return name;
    };
    // The widths are minimums: a longer account name is kept whole and pushes the rest to the
    // right.
    line = VFormatText(0, L"%1!s! %2!4u! %3!-8s! %4!-8s! ", FormatMode(attributes.permissions),
                       attributes.Has(sftp_attr::kLinkCount) ? attributes.linkCount : 1,
                       getAccount(attributes.owner), getAccount(attributes.group));
  }
  line += VFormatText(0, L"%1!8I64u! ", attributes.Has(sftp_attr::kSize) ? attributes.size : 0);
  line += FormatDate(attributes, options) + L' ' + name.c_str();
  // The slash depends on the type attribute, while the letter d in the first column comes from the
  // permission bits.
  if (options & listing_line::kSlash && attributes.type == SftpFileType::Directory) line += L'/';
  return VUnicodeString(line);
}
