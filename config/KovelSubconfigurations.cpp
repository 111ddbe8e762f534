#include <algorithm>

#include "Library/VUtils/log/Report.h"
#include "Library/VUtils/text/Tokenize.h"
#include "config/ConfigMessages.h"
#include "config/KovelConfig.h"

// The files that are laid over the configuration for some clients and users.

std::set<VUnicodeString> KovelConfig::GetSubconfigurations() const {
  std::set<VUnicodeString> paths;
  for (const auto& entry : SubconfigurationNetworkMap.GetValue()) paths.insert(entry.path);
  for (const auto& entry : *SubconfigurationUserMap.GetValue()) paths.insert(entry.path);
  return paths;
}

bool KovelConfig::ApplySubconfiguration(const ConfigText& file, IReportMessageParams& error) {
  applied_.push_back(file.path);
  // An IdleTimeout here counts more than what an earlier file gives to single protocols.
  for (VProfileData* const item : {&IdleTimeout, &SSH2IdleTimeout, &FTPSIdleTimeout}) {
    item->SetDirty(true);
  }
  return ReadFile(file, error, FileOrder::Later) && Complete(error);
}

// For many files and long lists it would take minutes to look up all names for each file.
void KovelConfig::ExpectAccessLists() {
  resolvesOnlyGiven_ = true;
  for (VProfileData* const item : GetAccessLists()) item->SetDirty(true);
}

uint32_t KovelConfig::TestSubconfigurations(bool withPaths) const {
  uint32_t failure = 0;
  std::set<VUnicodeString> tested;
  KovelConfig base(*this);
  base.ExpectAccessLists();
  const auto test = [&](const auto& map, const auto& check) {
    for (const auto& entry : map) {
      if (!tested.insert(entry.path).second) continue;
      VReportMessageParams error;
      KovelConfig config(base);
      const ConfigText file = ConfigText::Read(entry.path);
      if (config.ApplySubconfiguration(file, error) &&
          config.ResolveAccessLists(AccessControlList::Scope::All, error)) {
        // A full disk leaves it so, and what it has restricted is open.
        if (file.text.IsEmpty()) WarnOfConfig(msg::SubconfigurationEmpty, entry.path);
        const auto isGiven = [](const VProfileData* list) { return IsGiven(*list); };
        if (std::ranges::any_of(config.GetAccessLists(), isGiven)) config.WarnOfSharedAccount();
        if (withPaths && IsGiven(config.SFTPVirtualDirectories)) config.WarnOfLimitedMembers();
        if (withPaths) config.WarnOfMissingPaths();
        check(config, entry.path);
      } else {
        ReportMessage(topic::kError, error);
        failure = error.GetMessageId();
      }
    }
  };
  // The methods that clients are offered before the user is known.
  VStringArray offered = AuthenticationsAllowed;
  test(SubconfigurationNetworkMap.GetValue(), [&](const KovelConfig& config, const auto&) {
    for (const VUnicodeString& method : config.AuthenticationsAllowed.GetValue()) {
      offered.Add(method);
    }
  });
  test(*SubconfigurationUserMap.GetValue(), [&](const KovelConfig& config, const auto& path) {
    VArray<VUnicodeString> late;
    for (const VUnicodeString& method : config.AuthenticationsAllowed.GetValue()) {
      if (offered.Find(method.c_str()) == VStringArray::npos) late.Add(method);
    }
    if (!late.IsEmpty()) WarnOfConfig(msg::MethodsComeTooLate, path, VJoinStrings(late, L", "));
    const auto warnIfChanged = [&](auto option) {
      if ((config.*option).GetValue() == (this->*option).GetValue()) return;
      WarnOfConfig(msg::OptionComesTooLate, path, (this->*option).GetOptionName());
    };
    warnIfChanged(&KovelConfig::FailedAuthCommand);
    warnIfChanged(&KovelConfig::EnableAuthenticationBanner);
    warnIfChanged(&KovelConfig::AuthenticationBannerPath);
    warnIfChanged(&KovelConfig::KeyExchangeMethods);
    warnIfChanged(&KovelConfig::HostKeyAlgorithms);
    warnIfChanged(&KovelConfig::Ciphers);
    warnIfChanged(&KovelConfig::MACs);
    warnIfChanged(&KovelConfig::Compressions);
    warnIfChanged(&KovelConfig::CompressionLevel);
  });
  return failure;
}
