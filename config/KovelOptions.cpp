#include <algorithm>

#include "Library/VUtils/log/Report.h"
#include "Library/VUtils/messages/LastError.h"
#include "Library/VUtils/text/Tokenize.h"
#include "config/ConfigMessages.h"
#include "config/KovelConfig.h"
#include "ssh/algorithms/AlgorithmLists.h"

// All options, and what is checked when one was read.

std::span<const KovelConfig::Option> KovelConfig::GetOptions() {
  using K = KovelConfig;
  using Tables = SSH::AlgorithmTables;
  constexpr int64_t kDay = 24 * 60 * 60;  // in seconds
  static constexpr Option kOptions[] = {
      {Item<&K::EnableUserDatabase>},
      {Item<&K::UserDatabaseFile>},
      {Item<&K::UserDatabaseLocalUserName>},
      {Item<&K::UserDatabaseHomeDirectory>},
      {Item<&K::ListenV4Addresses>},
      {Item<&K::Port>},
      {Item<&K::ListenAddresses>},
      {Item<&K::KeepAlive>},
      {Item<&K::HostKeyFilename>},
      {Item<&K::HostKeyFilenames>},
      {Item<&K::HostKeyAlgorithms>, &K::CheckHostKeyAlgorithms},
      {Item<&K::AutoGenerateHostKey>},
      {Item<&K::ConnectionLimit>},
      {Item<&K::MaximumTotalConnections>},
      {Item<&K::RevealVersionInfo>},
      {Item<&K::IdentProduct>},
      {Item<&K::IdentVersion>},
      {Item<&K::FTPSIdentVersion>},
      {Item<&K::IdentComment>},
      {Item<&K::MaximumAuthenticationRetries>,
       &K::ClampUnlessOffInFile<&K::MaximumAuthenticationRetries, 1, 20>},
      {Item<&K::AuthenticationTimeout>,
       &K::ClampUnlessOffInFile<&K::AuthenticationTimeout, 30, INT32_MAX>},
      {Item<&K::DisallowBlankPasswords>},
      {Item<&K::KeyReExchangeTimeout>, &K::Clamp<&K::KeyReExchangeTimeout, 600, 7 * kDay>},
      {Item<&K::EnableKeyReExchangeCompatibility>},
      {Item<&K::KeyReExchangeMB>},
      {Item<&K::SSH2IdleTimeout>, &K::ClampUnlessOff<&K::SSH2IdleTimeout, 1, 30 * kDay>},
      {Item<&K::FTPSIdleTimeout>, &K::ClampUnlessOff<&K::FTPSIdleTimeout, 1, 30 * kDay>},
      {Item<&K::HTTPSIdleTimeout>, &K::ClampUnlessOff<&K::HTTPSIdleTimeout, 1, 30 * kDay>},
      {Item<&K::IdleNOOPTimeout>, &K::Clamp<&K::IdleNOOPTimeout, 0, 30 * kDay>},
      {Item<&K::DenyHostsFile>},
      {Item<&K::DenyHostsWhiteList>},
      {Item<&K::DenyHostAfterFailureCount>},
      {Item<&K::DenyHostAfterFailureTime>},
      {Item<&K::DenyHostUnbanTime>},
      {Item<&K::DenyHostAfterFailure>},
      {Item<&K::DenyHostsTemporarily>},
      {Item<&K::DenyUsersFile>},
      {Item<&K::EnableDenyUsers>},
      {Item<&K::InvalidFilepathCharacters>, &K::CheckEntries<&K::InvalidFilepathCharacters>},
      {Item<&K::FileExtensionsDenied>, &K::CheckEntries<&K::FileExtensionsDenied>},
      {Item<&K::FileExtensionsAllowed>, &K::CheckEntries<&K::FileExtensionsAllowed>},
      {Item<&K::PublicKeyFolder>},
      {Item<&K::CommonPublicKeyFolder>},
      {Item<&K::RejectRSAPublicKeysWithExponent3>},
      {Item<&K::MaximumPasswordOnlyAttempts>},
      {Item<&K::AllowAutomaticPublicKeySaving>},
      {Item<&K::LogFilesMaintained>},
      {Item<&K::UserShell>},
      {Item<&K::MOTDPath>},
      {Item<&K::LogFolder>},
      {Item<&K::LogTopicError>},
      {Item<&K::LogTopicWarning>},
      {Item<&K::LogTopicInfo>},
      {Item<&K::LogTopicConnection>},
      {Item<&K::LogTopicAuthentication>},
      {Item<&K::LogTopicSFTP>},
      {Item<&K::LogTopicForward>},
      {Item<&K::LogTopicDebug>},
      {Item<&K::LogTopicDebugLevel>},
      {Item<&K::LogTopicFTPS>},
      {Item<&K::LogTopicHTTPS>},
      {Item<&K::UseW3CLogging>},
      {Item<&K::KeyExchangeMethods>, &K::CheckAlgorithms<&K::KeyExchangeMethods, &Tables::kex>},
      {Item<&K::Ciphers>, &K::CheckAlgorithms<&K::Ciphers, &Tables::cipher>},
      {Item<&K::MACs>, &K::CheckAlgorithms<&K::MACs, &Tables::mac>},
      {Item<&K::Compressions>, &K::CheckAlgorithms<&K::Compressions, &Tables::compression>},
      {Item<&K::CompressionLevel>, &K::CheckCompressionLevel},
      {Item<&K::PublicKeyAlgorithms>,
       &K::CheckAlgorithms<&K::PublicKeyAlgorithms, &Tables::serverUserKey>},
      {Item<&K::PublicKeyTypeRSAMinimumBitSize>,
       &K::Clamp<&K::PublicKeyTypeRSAMinimumBitSize, 512, 16384>},
      {Item<&K::ConnectionFilterTable>},
      {Item<&K::PortForwardFilterTable>},
      {Item<&K::SFTPUploadCommand>},
      {Item<&K::SFTPDownloadCommand>},
      {Item<&K::IdleTimeout>, &K::ClampUnlessOff<&K::IdleTimeout, 1, 30 * kDay>},
      {Item<&K::ConnectionFilterTableV2>, &K::CheckFilter<&K::ConnectionFilterTableV2>},
      {Item<&K::PortForwardFilterTableV2>, &K::CheckFilter<&K::PortForwardFilterTableV2>},
      {Item<&K::EnableAuthenticationBanner>},
      {Item<&K::AuthenticationBannerPath>},
      {Item<&K::AutoCreateUserVirtualRootPath>},
      {Item<&K::AllowSHA1AlgorithmsForRSAKeys>},
      {Item<&K::AccessControl>},
      {Item<&K::SFTPCommandControl>},
      {Item<&K::SFTPVirtualDirectories>, &K::CheckHome},
      {Item<&K::HostKeyDatabaseLocation>},
      {Item<&K::FireFileTriggersOnError>},
      {Item<&K::UseShortUsernameForTriggers>},
      {Item<&K::SendDisconnectErrorsToClient>},
      {Item<&K::UploadCommand>},
      {Item<&K::UploadFailedCommand>},
      {Item<&K::DownloadCommand>},
      {Item<&K::DownloadFailedCommand>},
      {Item<&K::FailedAuthCommand>},
      {Item<&K::NoVirtualDirectoriesCommand>},
      {Item<&K::LoginCommand>},
      {Item<&K::LogoutCommand>},
      {Item<&K::FileRenameCommand>},
      {Item<&K::FileDeleteCommand>},
      {Item<&K::FolderCreateCommand>},
      {Item<&K::FolderRenameCommand>},
      {Item<&K::FolderDeleteCommand>},
      {Item<&K::ConcurrentTriggerActionLimitEnabled>},
      {Item<&K::ConcurrentTriggerActionLimit>, &K::CheckTriggerLimit},
      {Item<&K::ChrootUsers>, &K::CheckChrootUsers},
      {Item<&K::ChrootGroups>, &K::CheckChrootGroups},
      {Item<&K::RemoveDuplicatePathSeparators>},
      {Item<&K::MaximumConnectionsPerUser>},
      {Item<&K::SubconfigurationNetworkMap>},
      {Item<&K::SubconfigurationUserMap>},
      {Item<&K::AuthenticationsAllowed>, &K::CheckMethods},
      {Item<&K::AuthenticationsRequired>},
      {Item<&K::EnableDeprecatedGssapi>},
      {Item<&K::EnableSharingForSFTPOpen>, &K::CheckSharing},
      {Item<&K::UseServerTimestampforSFTPUploads>},
      {Item<&K::SFTPSendQueueByteLimit>},
      {Item<&K::SessionChannelWindowSize>, &K::CheckChannelSizes},
      {Item<&K::SessionChannelMaximumPacket>, &K::CheckChannelSizes},
      {Item<&K::SSH2ChannelLimit>},
      {Item<&K::EnableBSMAuditLogging>},
      {Item<&K::SyslogFacility>},
      {Item<&K::SyslogServer>},
      {Item<&K::SyslogSetting>},
      {Item<&K::SubsystemList>},
      {Item<&K::UseRenameSystemCall>},
      {Item<&K::SFTPIgnoreCreatePermissions>},
      {Item<&K::X11AllowForwarding>},
      {Item<&K::X11UseLocalhost>},
      {Item<&K::X11DisplayOffset>},
      {Item<&K::X11ListenAddresses>},
      {Item<&K::XAuthLocation>},
      {Item<&K::DefaultUmask>, &K::CheckUmask},
      {Item<&K::EnableUmaskDiscovery>},
      {Item<&K::RestrictSFTPToHome>, &K::CheckHome},
      {Item<&K::ResolveHostnamesForUtmp>},
      {Item<&K::DenyRoot>},
      {Item<&K::PublickeyPathPermissionChecking>},
      {Item<&K::PidFilename>},
      {Item<&K::FTPSPidFilename>},
      {Item<&K::HTTPSPidFilename>},
      {Item<&K::RedirectHTTPListenAddressesToHTTPS>},
      {Item<&K::EncodeAuthDataAsUTF8>},
      {Item<&K::FTPSImplicitListenAddressesV2>},
      {Item<&K::FTPSExplicitListenAddressesV2>},
      {Item<&K::FTPSEnablePassivePortRange>},
      {Item<&K::FTPSPassivePortRangeMinimum>},
      {Item<&K::FTPSPassivePortRangeMaximum>},
      {Item<&K::FTPSAlternatePASVAddress>},
      {Item<&K::FTPSUseAlternatePASVAddress>},
      {Item<&K::FTPSSYSTResponse>},
      {Item<&K::HTTPSRealmName>},
      {Item<&K::HTTPListenAddresses>},
      {Item<&K::HTTPSListenAddresses>},
      {Item<&K::HTTPSRedirectHostname>},
      {Item<&K::HTTPChunkSizeThreshold>},
      {Item<&K::HTTPSHardExpireTimeout>},
      {Item<&K::HTTPSEnablePUT>},
      {Item<&K::HTTPSEnableDELETE>},
      {Item<&K::HTTPSEnableHEAD>},
      {Item<&K::HTTPSEnableOPTIONS>},
      {Item<&K::HTTPSUseSingleSignOn>},
      {Item<&K::EnabledTLSVersions>, &K::CheckTlsVersions},
      {Item<&K::ServerPrincipleName>},
      {Item<&K::SftpHashAlgorithms>},
      {Item<&K::ForceSftpVersion>},
      {Item<&K::EnvironmentVariableFilter>},
      {Item<&K::TransportWriteBufferSize>},
      {Item<&K::TransportWriteBufferCount>},
      {Item<&K::TransportReceiveBufferSize>},
      {Item<&K::TransportReceiveBufferCount>},
      {Item<&K::PortForwardReceiveWindow>},
      {Item<&K::PortForwardMaxPacket>},
      {Item<&K::PortForwardBufferCount>},
      {Item<&K::PortForwardBufferSize>},
      {Item<&K::BandwidthLimit>},
  };
  return kOptions;
}

template <class Item>
static void Correct(Item& item, int64_t value, IParser* parser, IReportMessageParams& report) {
  item.SetValue(static_cast<std::decay_t<decltype(item.GetValue())>>(value));
  if (!parser) return;
  parser->Fail(report, msg::OptionOutOfRange);
  report.AddInsert(std::to_string(value).c_str());
}

template <auto kItem, int64_t kMinimum, int64_t kMaximum>
bool KovelConfig::Clamp(VProfileData&, IParser* parser, IReportMessageParams& report) {
  auto& item = this->*kItem;
  const int64_t value = item.GetValue();
  const int64_t inRange = std::clamp(value, kMinimum, kMaximum);
  if (inRange != value) Correct(item, inRange, parser, report);
  return true;
}

template <auto kItem, int64_t kMinimum, int64_t kMaximum>
bool KovelConfig::ClampUnlessOff(VProfileData& item, IParser* parser,
                                 IReportMessageParams& report) {
  return (this->*kItem).GetValue() == 0 || Clamp<kItem, kMinimum, kMaximum>(item, parser, report);
}

// In the key store a 0 doesn't switch the limit off.
template <auto kItem, int64_t kMinimum, int64_t kMaximum>
bool KovelConfig::ClampUnlessOffInFile(VProfileData& item, IParser* parser,
                                       IReportMessageParams& report) {
  return parser ? ClampUnlessOff<kItem, kMinimum, kMaximum>(item, parser, report)
                : Clamp<kItem, kMinimum, kMaximum>(item, parser, report);
}

bool KovelConfig::CheckCompressionLevel(VProfileData&, IParser* parser,
                                        IReportMessageParams& report) {
  constexpr int kFastest = 1, kDefault = 5, kSmallest = 9;
  if (CompressionLevel < kFastest || CompressionLevel > kSmallest)
    Correct(CompressionLevel, kDefault, parser, report);
  return true;
}

bool KovelConfig::CheckChannelSizes(VProfileData&, IParser*, IReportMessageParams&) {
  constexpr uint32_t kSmallest = 256, kLargestPacket = 256 * 1024;
  SessionChannelWindowSize.SetValue(std::max(kSmallest, SessionChannelWindowSize.GetValue()));
  SessionChannelMaximumPacket.SetValue(
      std::clamp(SessionChannelMaximumPacket.GetValue(), kSmallest, kLargestPacket));
  return true;
}

bool KovelConfig::CheckSharing(VProfileData&, IParser*, IReportMessageParams&) {
  if (EnableSharingForSFTPOpen < 0 || EnableSharingForSFTPOpen > 2) {
    EnableSharingForSFTPOpen.SetValue(2);
  }
  return true;
}

bool KovelConfig::CheckTriggerLimit(VProfileData&, IParser*, IReportMessageParams&) {
  if (ConcurrentTriggerActionLimit == 0) {
    ConcurrentTriggerActionLimit.SetValue(defaults::ConcurrentTriggerActions());
  }
  return true;
}

static bool Refuse(IParser* parser, const VReportMessageParams& reason,
                   IReportMessageParams& report) {
  if (parser) return parser->Fail(report, reason);
  report.CopyFrom(&reason);
  return false;
}

// For a list in which no entry is valid: in force as an empty one, it would let nobody in.
static bool RefuseEntries(const VProfileData& option, const VUnicodeString& valid, IParser* parser,
                          IReportMessageParams& report) {
  const VUnicodeString name = parser ? option.GetOptionName() : VUnicodeString(option.GetName());
  return Refuse(parser, VReportMessageParams(msg::NoValidEntry).With(name).With(valid), report);
}

static bool WarnOfEntries(const VProfileData& option, const VUnicodeString& invalid,
                          IParser* parser, IReportMessageParams& report) {
  if (parser) {
    report.Reset(msg::OptionEntriesNotValid);
    report.AddInsert(option.GetOptionName().c_str());
    report.AddInsert(parser->GetFileName().c_str());
    report.AddInsert(std::to_string(parser->GetLineNumber()).c_str());
  } else {
    report.Reset(msg::KeyEntriesNotValid);
    report.AddInsert(option.GetName());
  }
  report.AddInsert(invalid.c_str());
  return true;
}

static VArray<VString> FindMissing(const VString& names, const VString& known) {
  VArray<VString> all, found;
  VSplitString(names.c_str(), all, ',');
  VSplitString(known.c_str(), found, ',');
  VArray<VString> missing;
  for (const VString& name : all) {
    if (std::ranges::find(found, name) == found.end()) missing.Add(name);
  }
  return missing;
}

// Keeps the names that the SSH library has. A file that leaves none is refused.
template <auto kItem, auto kTable>
bool KovelConfig::CheckAlgorithms(VProfileData& option, IParser* parser,
                                  IReportMessageParams& report) {
  Text& item = this->*kItem;
  const SSH::AlgorithmTable& table = SSH2::GetAlgorithmTables().*kTable;
  const VString names(item.GetValue());
  const VString known = SSH::IntersectAlgorithmList(
      names, table, AllowSHA1AlgorithmsForRSAKeys ? SSH::SshRsa::Allow : SSH::SshRsa::Drop);
  item.SetValue(VUnicodeString(known));
  const VArray<VString> missing = FindMissing(names, known);
  if (!known.IsEmpty() && missing.IsEmpty()) return true;

  const VString valid = SSH::JoinEnabledNames(table);
  if (!parser) {
    return known.IsEmpty()
               ? RefuseEntries(option, VUnicodeString(valid), parser, report)
               : WarnOfEntries(option, VUnicodeString(VJoinStrings(missing, ",")), parser, report);
  }
  report.Reset(known.IsEmpty() ? msg::NoValidAlgorithm : msg::AlgorithmsNotValid);
  report.AddInsert(option.GetOptionName().c_str());
  report.AddInsert(parser->GetFileName().c_str());
  report.AddInsert(std::to_string(parser->GetLineNumber()).c_str());
  report.AddInsert(valid.c_str());
  report.AddInsert(VJoinStrings(missing, ",").c_str());
  return !known.IsEmpty();
}

template <auto kItem>
bool KovelConfig::CheckEntries(VProfileData& option, IParser* parser,
                               IReportMessageParams& report) {
  const VUnicodeString& invalid = (this->*kItem)->GetInvalidEntries();
  return invalid.IsEmpty() || WarnOfEntries(option, invalid, parser, report);
}

bool KovelConfig::CheckTlsVersions(VProfileData& option, IParser* parser,
                                   IReportMessageParams& report) {
  const VUnicodeString invalid = EnabledTLSVersions.GetInvalidEntries();
  return invalid.IsEmpty() || WarnOfEntries(option, invalid, parser, report);
}

// Without a list the daemon offers all that its keys can do.
bool KovelConfig::CheckHostKeyAlgorithms(VProfileData& option, IParser* parser,
                                         IReportMessageParams& report) {
  return HostKeyAlgorithms->IsEmpty() ||
         CheckAlgorithms<&KovelConfig::HostKeyAlgorithms, &SSH::AlgorithmTables::serverHostKey>(
             option, parser, report);
}

// An empty list is meant: nobody logs in over SSH.
bool KovelConfig::CheckMethods(VProfileData& option, IParser* parser,
                               IReportMessageParams& report) {
  static const VStringArray kMethods = {
      L"password", L"publickey", L"keyboard-interactive", L"gssapi-with-mic", L"gssapi-keyex",
      L"gssapi",   L"none"};
  VStringArray known, unknown;
  for (const VUnicodeString& method : AuthenticationsAllowed.GetValue()) {
    (kMethods.Find(method.c_str()) != VStringArray::npos ? known : unknown).Add(method);
  }
  if (unknown.IsEmpty()) return true;
  if (known.IsEmpty()) {
    return RefuseEntries(option, VJoinStrings(kMethods, L", "), parser, report);
  }
  AuthenticationsAllowed.SetValue(std::move(known));
  return WarnOfEntries(option, VJoinStrings(unknown, L", "), parser, report);
}

static void WarnOfUnknown(const VStringArray& names, bool isGroup) {
  for (const VUnicodeString& name : names) {
    const PrincipalLookup lookup =
        AccessControlPrincipal().Resolve(VString(name), isGroup, nullptr);
    if (lookup == PrincipalLookup::Found) continue;
    const VReportMessageParams error(VGetLastError());
    const wchar_t* reason = isGroup ? L"Group not found" : L"User not found";
    if (lookup == PrincipalLookup::SystemError) reason = error.GetSingleLineTextTrimmed();
    Report(topic::kWarning, isGroup ? msg::ChrootGroupNotFound : msg::ChrootUserNotFound, name,
           reason);
  }
}

bool KovelConfig::CheckChrootUsers(VProfileData&, IParser*, IReportMessageParams&) {
  WarnOfUnknown(ChrootUsers, false);
  return true;
}

bool KovelConfig::CheckChrootGroups(VProfileData&, IParser*, IReportMessageParams&) {
  WarnOfUnknown(ChrootGroups, true);
  return true;
}

// Entries of the key store haven't been looked at yet.
template <auto kItem>
bool KovelConfig::CheckFilter(VProfileData&, IParser* parser, IReportMessageParams& report) {
  return parser || (this->*kItem).Validate(report);
}

bool KovelConfig::CheckUmask(VProfileData&, IParser* parser, IReportMessageParams& report) {
  if (DefaultUmask <= 0777) return true;
  VReportMessageParams reason(msg::UmaskNotValid);
  reason.AddFormattedInsert(L"%1!03o!", DefaultUmask);
  return Refuse(parser, reason, report);
}

bool KovelConfig::CheckHome(VProfileData&, IParser* parser, IReportMessageParams& report) {
  if (!RestrictSFTPToHome || SFTPVirtualDirectories->empty()) return true;
  return Refuse(parser, VReportMessageParams(msg::HomeOrVirtualDirectories), report);
}
