/*
 * Reads the map from client addresses to configuration files, and finds the file for a client.
 * Each entry is brought into the form of a connection filter entry, so that the filter code does
 * the parsing, matching and comparing of networks. The first match decides, hence the order of the
 * entries is kept and parsing warns of those that come too late.
 */
#include "config/items/ProfileSubconfigLocations.h"

#include <sys/socket.h>

#include <algorithm>

#include "Library/VUtils/text/Tokenize.h"
#include "config/items/EntryWarnings.h"
#include "config/items/ItemMessages.h"
#include "config/profile/ReadConfigFile.h"

static bool BeginsWithWord(std::wstring_view part, const wchar_t* word) {
  return VUnicodeString(part.substr(0, part.find_first_of(L" \t"))).CompareNoCase(word) == 0;
}

std::optional<SubconfigLocationInfo> SubconfigLocationInfo::Create(const VUnicodeString& text) {
  VUnicodeString fields = text;
  fields.Replace(L'\n', L',');
  const size_t blank = fields.find_first_of(L" \t");
  if (blank != VUnicodeString::npos) fields.SetAt(blank, L',');
  VArray<VUnicodeString> all, parts;
  VSplitString(fields.c_str(), all, L',');
  for (VUnicodeString& part : all) {
    part.Trim();
    if (!part.IsEmpty()) parts.Add(part);
  }
  if (parts.GetCount() < 3) return {};
  // Remarks may follow the path, but not a second entry within the same braces.
  const auto isAnother = [](const VUnicodeString& part) {
    // Whole words are compared, so a remark such as «IPs of the lab» is no second entry.
    return BeginsWithWord(part, L"IP") || BeginsWithWord(part, L"Netmask");
  };
  if (std::any_of(parts.begin() + 3, parts.end(), isAnother)) return {};

  const wchar_t* kind = parts[0].CompareNoCase(L"IP") == 0        ? L"I"
                        : parts[0].CompareNoCase(L"Netmask") == 0 ? L"N"
                                                                  : L"";
  // «allow» is only there to complete the filter entry. The lookup asks whether the address
  // matches, not what the entry permits.
  auto clients =
      ConnectionFilterListEntry::Create(FormatFilterEntry(kind, L"allow", parts[1], L"0", L""));
  if (!clients) return {};
  return SubconfigLocationInfo{std::move(*clients), Unquote(parts[2])};
}

VUnicodeString FindLocationSubconfig(const SubconfigLocationArray& map,
                                     const IInternetAddress* client) {
  for (const SubconfigLocationInfo& entry : map) {
    if (entry.clients.MatchAddress(client, 0)) return entry.path;
  }
  return {};
}

// The network 0.0.0.0/0 may be meant for all other clients, but has none with IPv6, and ::/0 has
// none with IPv4.
static void WarnOfForgottenFamily(const SubconfigLocationArray& map, const IParser& parser) {
  const auto is4 = [](const auto& entry) { return entry.clients.GetFamily() == AF_INET; };
  const bool has4 = std::ranges::any_of(map, is4), has6 = !std::ranges::all_of(map, is4);
  const auto whole =
      std::ranges::find_if(map, [](const auto& entry) { return entry.clients.IsWholeFamily(); });
  if (whole == map.end() || (has4 && has6)) return;
  parser.Warn(msg::LocationsForgetFamily, whole->clients.GetAddress(),
              {has4 ? L"IPv6" : L"IPv4", has4 ? L"::/0" : L"0.0.0.0/0"});
}

bool SubconfigLocationsForm::ParseValue(SubconfigLocationArray& out, const VString& text,
                                        IParser& parser, IReportMessageParams& report) const {
  VStringArray entries;
  if (!parser.ReadBracedItems(entries, text, report)) return false;
  out.clear();
  for (const VUnicodeString& entry : entries) {
    auto location = SubconfigLocationInfo::Create(entry);
    if (!location) {
      return parser.Fail(report, VReportMessageParams(msg::LocationSubconfigNotValid).With(entry));
    }
    WarnOfWiderNetwork(location->clients.GetAddress(), location->clients.FindWiderNetwork(),
                       parser);
    // `out` holds just the earlier entries here, so an entry isn't compared with itself. A covered
    // one is still added, as it does no harm.
    if (std::ranges::any_of(out, [&location](const SubconfigLocationInfo& earlier) {
          return earlier.clients.Covers(location->clients);
        })) {
      WarnOfLateEntry(location->clients.GetAddress(),
                      parser.FindPlace(location->clients.GetAddress()));
    }
    out.push_back(std::move(*location));
  }
  WarnOfForgottenFamily(out, parser);
  return true;
}
