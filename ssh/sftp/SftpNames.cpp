#include "ssh/sftp/SftpNames.h"

#include <grp.h>
#include <pwd.h>
#include <unistd.h>

#include <map>

#include "Library/VUtils/messages/LastError.h"
#include "Library/VUtils/system/MonotonicClock.h"
#include "Library/VUtils/system/Retry.h"
#include "Library/VUtils/text/Encoding.h"
#include "Library/VUtils/text/NumberText.h"
#include "ssh/sftp/SftpMessages.h"

namespace SSH2 {

namespace {

struct SpecialPrincipal {
  const wchar_t* name;
  const wchar_t* account = nullptr;  // the local account that it stands for
};

constexpr SpecialPrincipal kSpecialPrincipals[] = {
    {L"OWNER@"},         {L"GROUP@"},
    {L"EVERYONE@"},      {L"INTERACTIVE@"},
    {L"NETWORK@"},       {L"DIALUP@"},
    {L"BATCH@"},         {L"ANONYMOUS@", L"nobody"},
    {L"AUTHENTICATED@"}, {L"SERVICE@", L"daemon"},
};

bool Fail(uint32_t error) {
  VSetLastError(error);
  return false;
}

VUnicodeString LookUpName(uint32_t id, bool isGroup) {
  const char* name = nullptr;
  if (isGroup) {
    const group* entry = Retry([&] { return getgrgid(id); }, IsInterrupted);
    if (entry) name = entry->gr_name;
  } else {
    const passwd* entry = Retry([&] { return getpwuid(id); }, IsInterrupted);
    if (entry) name = entry->pw_name;
  }
  if (!name) {
    VUnicodeString number;
    number.FormatMessage(isGroup ? L"%1!d!@{GID}" : L"%1!d!@{UID}", static_cast<int32_t>(id));
    return number;
  }
  const VUnicodeString account = VFileNameFromNative(name);
  for (const SpecialPrincipal& special : kSpecialPrincipals) {
    if (special.account && account == special.account) return special.name;
  }
  return account + L"@localhost";
}

bool IsThisHost(const VUnicodeString& domain) {
  if (domain.CompareNoCase(L"localhost") == 0) return true;
  char host[256] = {};
  return gethostname(host, sizeof host - 1) == 0 && domain.CompareNoCase(VUnicodeString(host)) == 0;
}

bool FindAccount(const VUnicodeString& account, uint32_t* id, bool isGroup) {
  std::string name;
  errno = 0;
  if (VFileNameToNative(account, name)) {
    if (isGroup) {
      const group* entry = Retry([&] { return getgrnam(name.c_str()); }, IsInterrupted);
      if (entry) return *id = entry->gr_gid, true;
    } else {
      const passwd* entry = Retry([&] { return getpwnam(name.c_str()); }, IsInterrupted);
      if (entry) return *id = entry->pw_uid, true;
    }
    if (errno != 0 && errno != ENOENT && errno != ESRCH) return false;  // the look-up failed
  }
  return Fail(isGroup ? msg::SftpGroupUnknown : msg::SftpUserUnknown);
}

}  // namespace

// Each entry of a listing asks for two names, most for the same ones.
static std::map<std::pair<uint32_t, bool>, VUnicodeString> knownNames;

VUnicodeString SftpNameFromId(uint32_t id, bool isGroup) {
  constexpr uint64_t kLifetime = 60 * kFileTimeSecond;
  static VFileTime knownSince = 0;
  if (VGetElapsedSince(knownSince) > kLifetime) {
    knownNames.clear();
    knownSince = VGetMonotonicTime();
  }
  const auto [entry, isNew] = knownNames.try_emplace({id, isGroup});
  if (isNew) entry->second = LookUpName(id, isGroup);
  return entry->second;
}

VUnicodeString SftpShownName(uint32_t id, bool isGroup) {
  const auto found = knownNames.find({id, isGroup});
  if (found == knownNames.end() || found->second.Find(L"@{") != -1) return {};
  return SftpLocalName(found->second);
}

// Names of accounts in a directory service may hold an «@» themselves, so the last one counts.
bool SftpIdFromName(const VUnicodeString& name, uint32_t* id, bool isGroup) {
  *id = kNoId;
  if (name.IsEmpty()) return true;
  const size_t at = name.rfind(L'@');
  if (at == VUnicodeString::npos) return Fail(msg::SftpNameNotTranslatable);
  for (const SpecialPrincipal& special : kSpecialPrincipals) {
    if (special.account && name == special.name) return FindAccount(special.account, id, isGroup);
  }

  const VUnicodeString account = name.Left(at);
  const VUnicodeString domain = name.Mid(at + 1);
  if (domain.IsEmpty()) return Fail(msg::SftpNameMalformed);
  if (domain == L"{UID}" || domain == L"{GID}") {
    int64_t number;
    if (!VParseInt64(account.c_str(), &number) || number < INT32_MIN || number > UINT32_MAX) {
      return Fail(msg::SftpNameNotTranslatable);
    }
    *id = static_cast<uint32_t>(number);
    return true;
  }
  if (!IsThisHost(domain)) return Fail(isGroup ? msg::SftpGroupUnknown : msg::SftpUserUnknown);
  return FindAccount(account, id, isGroup);
}

VUnicodeString SftpLocalName(const VUnicodeString& name) {
  const size_t at = name.rfind(L'@');
  if (at == VUnicodeString::npos) return name;
  const VUnicodeString account = name.Left(at);
  if (name.Mid(at + 1).CompareNoCase(L"localhost") == 0) return account;
  for (const SpecialPrincipal& special : kSpecialPrincipals) {
    if (name == special.name) return special.account ? special.account : account;
  }
  return name;
}

}  // namespace SSH2
