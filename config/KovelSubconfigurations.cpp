#include "Library/VUtils/log/Report.h"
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
  // For IsGiven, these now count as not given: an IdleTimeout in this file replaces what an earlier
  // file gives to single protocols.
  for (VProfileData* const item : {&IdleTimeout, &SSH2IdleTimeout, &FTPSIdleTimeout}) {
    item->SetMustBeWritten(true);
  }
  return ReadFile(file, error, FileOrder::Later) && Complete(error);
}

uint32_t KovelConfig::TestSubconfigurations(bool withSlowChecks) const {
  uint32_t failure = 0;
  std::set<VUnicodeString> tested;
  const auto test = [&](const auto& map, const auto& check) {
    for (const auto& entry : map) {
      if (!tested.insert(entry.path).second) continue;
      VReportMessageParams error;
      KovelConfig config(*this);
      if (!config.ApplySubconfiguration(ConfigText::Read(entry.path), error) ||
          !config.ResolveAccessLists(AccessControlList::Warnings::Log, error)) {
        ReportMessage(topic::kError, error);
        failure = error.GetMessageId();
        continue;
      }
      config.WarnOfSharedAccount();
      if (withSlowChecks) config.WarnOfUselessLimits();
      if (withSlowChecks) config.WarnOfMissingPaths();
      check(config);
    }
  };
  // The methods that clients are offered before the user is known.
  VStringArray offered = AuthenticationsAllowed;
  test(SubconfigurationNetworkMap.GetValue(), [&](const KovelConfig& forNetwork) {
    for (const VUnicodeString& method : forNetwork.AuthenticationsAllowed.GetValue()) {
      offered.Add(method);
    }
  });
  test(*SubconfigurationUserMap.GetValue(),
       [&](const KovelConfig& forUser) { WarnOfLateOptions(forUser, offered); });
  return failure;
}
