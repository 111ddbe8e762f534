#include "config/items/ProfileVirtualRoots.h"

#include <algorithm>

#include "Library/VUtils/text/Tokenize.h"
#include "config/accounts/AccessListWarnings.h"
#include "config/accounts/AccountMessages.h"
#include "config/items/AccessListText.h"
#include "config/items/EntryWarnings.h"
#include "config/items/ItemMessages.h"
#include "config/profile/ProfileMessages.h"
#include "config/profile/ReadConfigFile.h"

namespace {

// What is left to read of a root's text. A keyword needs no blank before quotes: «Directory"/srv"».
class RootText {
 public:
  explicit RootText(std::wstring_view text) : rest_(text) {}

  bool Take(std::wstring_view keyword) {
    SkipBlanks();
    if (VUnicodeString(rest_.substr(0, keyword.size())).CompareNoCase(keyword) != 0) return false;
    rest_.remove_prefix(keyword.size());
    SkipBlanks();
    return true;
  }
  VUnicodeString TakeWord() {
    const size_t length = std::min(rest_.find_first_of(L" \t\r\n"), rest_.size());
    const VUnicodeString word(rest_.substr(0, length));
    rest_.remove_prefix(length);
    return word;
  }
  // False for empty quotes, too.
  bool TakeQuoted(VUnicodeString& out) {
    const size_t end = rest_.find(L'"', 1);
    if (!rest_.starts_with(L'"') || end == std::wstring_view::npos || end == 1) return false;
    out = VUnicodeString(rest_.substr(1, end - 1));
    rest_.remove_prefix(end + 1);
    return true;
  }
  VString GetRest() const { return VString(VUnicodeString(rest_)); }

 private:
  void SkipBlanks() {
    rest_.remove_prefix(std::min(rest_.find_first_not_of(L" \t\r\n"), rest_.size()));
  }

  std::wstring_view rest_;
};

class RootReader {
 public:
  RootReader(IParser& parser, IReportMessageParams& report) : parser_(parser), report_(report) {}

  bool Read(VirtualRoot& root, const VUnicodeString& block, const VirtualRootArray& others) {
    const size_t brace = block.find(L'{');
    if (brace == 0 || brace == VUnicodeString::npos) {
      return parser_.Fail(report_, msg::MalformedStatement, parser_.FindPlace(block));
    }
    head_ = block.Left(brace);
    head_.Trim();
    RootText text(std::wstring_view(block).substr(brace + 1));
    if (!ReadHead(root, head_, others) || (!root.alias.IsEmpty() && !ReadPlace(root, text)) ||
        !ReadAccessLists(root.accessList, "{" + text.GetRest())) {
      return false;
    }
    if (FindRightsForNobody(root.accessList, root_right::kUse) != 0) {
      parser_.Warn(msg::RootForNobody, root.alias.IsEmpty() ? head_ : root.alias);
    }
    if (root.IsUnrestricted() && AllowsSomeOnly(root.accessList, root_right::kAll)) {
      parser_.Warn(msg::PermissionsWithoutRoot, head_);
    }
    return true;
  }

 private:
  // The messages don't show the insert: the parser finds the line by it.
  bool Fail(uint32_t reason) {
    return parser_.Fail(report_, VReportMessageParams(reason).With(head_));
  }

  // The alias; the unrestricted root has none.
  bool ReadHead(VirtualRoot& root, const VUnicodeString& head, const VirtualRootArray& others) {
    if (head.CompareNoCase(L"Unrestricted") != 0) {
      RootText text(head);
      if (!text.Take(L"Alias")) return Fail(msg::RootTypeUnknown);
      const VUnicodeString name(text.GetRest());
      const size_t length = name.length();
      if (length < 2 || name[0] != L'"' || name[length - 1] != L'"') {
        return Fail(msg::AliasNotQuoted);
      }
      root.alias = name.Mid(1, length - 2);
      if (root.alias.IsEmpty()) return Fail(msg::AliasEmpty);
      if (root.alias.find_first_of(L"\\/:*?\"<>|") != VUnicodeString::npos) {
        return Fail(msg::AliasIllegal);
      }
      if (root.alias == L"." || root.alias == L"..") return Fail(msg::AliasIsDots);
    }
    if (std::ranges::find(others, root.alias, &VirtualRoot::alias) == others.end()) return true;
    if (root.alias.IsEmpty()) return Fail(msg::UnrestrictedRepeated);
    return parser_.Fail(report_, VReportMessageParams(msg::AliasRepeated).With(root.alias));
  }

  bool ReadPlace(VirtualRoot& root, RootText& text) {
    if (text.Take(L"Protocol")) {
      if (text.Take(L"SFTP")) return ReadRemote(root, text);
      if (!text.Take(L"Local")) return Fail(msg::RootProtocolUnknown);
    }
    if (!text.Take(L"Directory")) return Fail(msg::DirectoryMissing);
    if (!text.TakeQuoted(root.directory)) return Fail(msg::DirectoryNotQuoted);
    if (root.directory[0] != L'/' && root.directory[0] != L'$') {
      parser_.Warn(msg::DirectoryNotAbsolute, root.directory);
    }
    WarnOfUnknownVariables(root.directory, parser_);
    return true;
  }

  bool ReadRemote(VirtualRoot& root, RootText& text) {
    root.protocol = VirtualRoot::Protocol::Sftp;
    VirtualRoot::Remote& remote = root.remote;
    if (!text.Take(L"RemoteHost")) return Fail(msg::RemoteHostMissing);
    remote.host = Unquote(text.TakeWord());
    if (!text.Take(L"RemotePort")) return Fail(msg::RemotePortMissing);
    int64_t port;
    if (!ParseProfileNumber(port, VString(text.TakeWord()), 10, 0, UINT16_MAX, parser_, report_)) {
      return false;
    }
    remote.port = static_cast<uint16_t>(port);
    if (!text.Take(L"RemoteUsername")) return Fail(msg::RemoteUsernameMissing);
    remote.username = Unquote(text.TakeWord());
    if (!text.Take(L"RemotePassword")) return Fail(msg::RemotePasswordMissing);
    remote.password = text.TakeWord();
    if (!text.Take(L"RemoteDirectory")) return Fail(msg::RemoteDirectoryMissing);
    if (!text.TakeQuoted(remote.directory)) return Fail(msg::RemoteDirectoryNotQuoted);
    WarnOfUnknownVariables(remote.directory, parser_);
    return true;
  }

  bool ReadAccessLists(AccessControlList& out, const VString& block) {
    std::vector<NamesList> lists;
    if (!ReadNamesLists(lists, block, parser_, report_)) return false;
    WarnBesideEverybody(lists, parser_);
    for (const NamesList& list : lists) {
      for (const VUnicodeString& entry : list.names) {
        if (!AddEntry(out, list, entry)) return false;
      }
    }
    return true;
  }

  // «ann», «ann:perm={read,list}:home».
  bool AddEntry(AccessControlList& out, const NamesList& list, const VUnicodeString& entry) {
    VArray<VUnicodeString> parts;
    VSplitString(entry.c_str(), parts, L':');
    uint32_t permissions = root_right::kAll;
    uint32_t home = 0;
    bool hasPermissions = false;
    for (VUnicodeString& part : parts) part.Trim();
    const auto fail = [&](uint32_t id) {
      return parser_.Fail(report_, id, parser_.FindPlace(entry));
    };
    // «perm={read}» on a line of its own would be read as a name, and the user on the line above
    // would have every permission.
    if (parts[0].IsEmpty() || parts[0].find(L'=') != VUnicodeString::npos) {
      return fail(msg::RootParameterUnknown);
    }
    for (size_t i = 1; i < parts.GetCount(); ++i) {
      const size_t equals = std::min(parts[i].find(L'='), parts[i].length());
      VUnicodeString key = parts[i].Left(equals);
      key.Trim();
      if (key.CompareNoCase(L"home") == 0 && equals == parts[i].length()) {
        home = root_right::kHome;
      } else if (key.CompareNoCase(L"perm") != 0) {
        return fail(msg::RootParameterUnknown);
      } else if (hasPermissions) {
        return fail(msg::PermissionListRepeated);
      } else {
        hasPermissions = true;
        if (const uint32_t error = ReadPermissions(permissions, parts[i].Mid(equals))) {
          return fail(error);
        }
      }
    }

    const VString name(Unquote(parts[0]));
    if (list.isGroup && name == "*") return Fail(msg::EveryoneIsNoGroup);
    const ConfigPlace place = parser_.FindPlace(parts[0]);
    if (list.isAllow) {
      out.AddAllowEntry(name, list.isGroup, root_right::kUse | permissions | home, place);
    } else {
      out.AddDenyEntry(name, list.isGroup, root_right::kUse | permissions, place);
      if (hasPermissions) {
        parser_.Warn(msg::DenialIsWhole, VUnicodeString(name));
      }
    }
    return true;
  }

  // Reads «={read,list}». 0, or the message that says what is wrong.
  uint32_t ReadPermissions(uint32_t& rights, const VUnicodeString& text) {
    VUnicodeString list = text.Mid(1);
    list.Trim();
    const std::wstring_view view = list;
    if (!view.starts_with(L'{') || !view.ends_with(L'}')) {
      return msg::PermissionListNotValid;
    }
    VStringArray words;
    if (!parser_.ReadList(words, VString(list), report_)) return msg::PermissionListNotValid;
    return PermissionSetToRights(words, rights) ? 0 : msg::PermissionUnknown;
  }

  IParser& parser_;
  IReportMessageParams& report_;
  VUnicodeString head_;  // «Alias "docs"»
};

}  // namespace

bool VirtualRootsForm::ParseValue(VirtualRootArray& out, const VString& text, IParser& parser,
                                  IReportMessageParams& report) const {
  VStringArray blocks;
  if (!parser.ReadList(blocks, text, report)) return false;
  out.clear();
  RootReader reader(parser, report);
  for (const VUnicodeString& block : blocks) {
    VirtualRoot root;
    if (!reader.Read(root, block, out)) return false;
    out.push_back(std::move(root));
  }
  return true;
}

bool ProfileVirtualRoots::ParseConfigValue(const VString& text, IParser& parser,
                                           IReportMessageParams& report) {
  if (ProfileAccessLists::ParseConfigValue(text, parser, report)) return true;
  VirtualRoot root;
  root.alias = L"error";
  root.directory = L"/";
  root.accessList.AddDenyEntry("*", false, root_right::kAll);
  SetValue({root});
  return false;
}
