/*
 * Lists the options of the configuration in one table and runs a check on the freshly read value
 * of those that need one. A check finds its option as a member of the configuration and either
 * leaves it, corrects it in place or refuses it. It answers true to go on, with or without a
 * warning in the report, and false with the reason to refuse. Control splits on the parser: with a
 * configuration file it supplies the file name and line for messages, and it is null when the
 * values come from the settings store. Most checks look at one option, but the place noted for the
 * home restriction and the virtual directories is kept until CheckHomeOrRoots compares the two
 * after reading.
 */
#include <algorithm>

#include "Library/VUtils/messages/LastError.h"
#include "Library/VUtils/net/InternetAddress.h"
#include "Library/VUtils/text/Tokenize.h"
#include "config/ConfigMessages.h"
#include "config/KovelConfig.h"
#include "config/filters/FilterMessages.h"
#include "config/items/EntryWarnings.h"
#include "ssh/algorithms/AlgorithmLists.h"

// All options, and what is checked when one was read.

// ---- What an entry can be. ----

static bool IsVariableName(const VUnicodeString& pattern) {
  // Wildcards pass, so «MVX_*» is valid, while «LANG=C» is not: the list holds names, without
  // values.
  return pattern.find_first_of(L" \t=") == VUnicodeString::npos;
}

// Whether the entry has the form «backup=/usr/bin/backup». «sftp=internal-sftp», as other servers
// need it, names no program: SFTP is built in here.
static bool IsSubsystem(const VUnicodeString& entry) {
  // An entry without «=» must be sorted out before substr: npos + 1 wraps to 0, so «backup» would
  // be examined as a whole and accepted. An entry such as «=/bin/x» has its «=» at position 0 and
  // is invalid because the name is empty.
  const size_t equals = entry.find(L'=');
  return equals != 0 && equals != VUnicodeString::npos &&
         !std::wstring_view(entry).substr(equals + 1).starts_with(L"internal-sftp");
}

// The reply to PASV has room for the four bytes of an IPv4 address and no more, so an IPv6 address
// is as useless here as text that is no address.
static bool IsIPv4Address(const VUnicodeString& text) {
  const AddressPointer address = CreateInternetAddressFromText(text.c_str(), 0);
  return address && address->GetFamily() == AF_INET;
}

// Whether the text is only a host's name or address, without scheme, port and path.
static bool IsHostName(const VUnicodeString& text) {
  return text.find_first_of(L":/ ") == VUnicodeString::npos ||
         CreateInternetAddressFromText(text.c_str(), 0);
}

// A row names the option, its check or nullptr, and whether it is confined to the main file. A row
// that stops after the option has no check and may also stand in a sub-configuration. A check that
// is a template takes the member again as an argument, and it must be the member of the same row,
// or reading one option would correct another.
std::span<const KovelConfig::Option> KovelConfig::GetOptions() {
  using K = KovelConfig;
  using Tables = SSH::AlgorithmTables;
  // The bounds of the time-outs are in seconds, like their values: 7 * kDay is 604800 and 30 *
  // kDay is 2592000.
  constexpr int64_t kDay = 24 * 60 * 60;  // in seconds
  // Marks options that are read before the client is known, or that hold for all clients together.
  constexpr bool kOnlyInMainFile = true;
  // Static, because the function returns a span that points into this array and must stay valid
  // after the return.
  static constexpr Option kOptions[] = {
      {Item<&K::EnableUserDatabase>, nullptr, kOnlyInMainFile},
      {Item<&K::UserDatabaseFile>, nullptr, kOnlyInMainFile},
      {Item<&K::UserDatabaseLocalUserName>, &K::CheckLocalUser, kOnlyInMainFile},
      {Item<&K::UserDatabaseHomeDirectory>, &K::CheckHomeTemplate, kOnlyInMainFile},
      {Item<&K::ListenV4Addresses>, nullptr, kOnlyInMainFile},
      {Item<&K::Port>, nullptr, kOnlyInMainFile},
      {Item<&K::ListenAddresses>, nullptr, kOnlyInMainFile},
      {Item<&K::KeepAlive>, nullptr, kOnlyInMainFile},
      {Item<&K::HostKeyFilename>, nullptr, kOnlyInMainFile},
      {Item<&K::HostKeyFilenames>, nullptr, kOnlyInMainFile},
      {Item<&K::HostKeyAlgorithms>, &K::CheckHostKeyAlgorithms},
      {Item<&K::AutoGenerateHostKey>, nullptr, kOnlyInMainFile},
      {Item<&K::ConnectionLimit>},
      {Item<&K::MaximumTotalConnections>, nullptr, kOnlyInMainFile},
      {Item<&K::RevealVersionInfo>, nullptr, kOnlyInMainFile},
      {Item<&K::IdentProduct>, nullptr, kOnlyInMainFile},
      {Item<&K::IdentVersion>, nullptr, kOnlyInMainFile},
      {Item<&K::FTPSIdentVersion>, nullptr, kOnlyInMainFile},
      {Item<&K::IdentComment>, nullptr, kOnlyInMainFile},
      {Item<&K::MaximumAuthenticationRetries>,
       &K::ClampUnlessOffInFile<&K::MaximumAuthenticationRetries, 1, 20>, kOnlyInMainFile},
      {Item<&K::AuthenticationTimeout>,
       &K::ClampUnlessOffInFile<&K::AuthenticationTimeout, 30, INT32_MAX>, kOnlyInMainFile},
      {Item<&K::DisallowBlankPasswords>, nullptr, kOnlyInMainFile},
      {Item<&K::KeyReExchangeTimeout>, &K::Clamp<&K::KeyReExchangeTimeout, 600, 7 * kDay>,
       kOnlyInMainFile},
      {Item<&K::EnableKeyReExchangeCompatibility>, nullptr, kOnlyInMainFile},
      {Item<&K::KeyReExchangeMB>, nullptr, kOnlyInMainFile},
      {Item<&K::SSH2IdleTimeout>, &K::ClampUnlessOff<&K::SSH2IdleTimeout, 1, 30 * kDay>},
      {Item<&K::FTPSIdleTimeout>, &K::ClampUnlessOff<&K::FTPSIdleTimeout, 1, 30 * kDay>},
      {Item<&K::HTTPSIdleTimeout>, &K::ClampUnlessOff<&K::HTTPSIdleTimeout, 1, 30 * kDay>},
      {Item<&K::IdleNOOPTimeout>, &K::Clamp<&K::IdleNOOPTimeout, 0, 30 * kDay>, kOnlyInMainFile},
      {Item<&K::DenyHostsFile>, nullptr, kOnlyInMainFile},
      {Item<&K::DenyHostsWhiteList>, nullptr, kOnlyInMainFile},
      {Item<&K::DenyHostAfterFailureCount>, &K::Clamp<&K::DenyHostAfterFailureCount, 1, UINT32_MAX>,
       kOnlyInMainFile},
      {Item<&K::DenyHostAfterFailureTime>, &K::Clamp<&K::DenyHostAfterFailureTime, 1, UINT32_MAX>,
       kOnlyInMainFile},
      {Item<&K::DenyHostUnbanTime>, &K::Clamp<&K::DenyHostUnbanTime, 1, UINT32_MAX>,
       kOnlyInMainFile},
      {Item<&K::DenyHostAfterFailure>, nullptr, kOnlyInMainFile},
      {Item<&K::DenyHostsTemporarily>, nullptr, kOnlyInMainFile},
      {Item<&K::DenyUsersFile>, nullptr, kOnlyInMainFile},
      {Item<&K::EnableDenyUsers>, nullptr, kOnlyInMainFile},
      {Item<&K::InvalidFilepathCharacters>, &K::CheckEntries<&K::InvalidFilepathCharacters>},
      {Item<&K::FileExtensionsDenied>, &K::CheckEntries<&K::FileExtensionsDenied>},
      {Item<&K::FileExtensionsAllowed>, &K::CheckEntries<&K::FileExtensionsAllowed>},
      {Item<&K::PublicKeyFolder>, &K::CheckKeyFolder, kOnlyInMainFile},
      {Item<&K::CommonPublicKeyFolder>, nullptr, kOnlyInMainFile},
      {Item<&K::RejectRSAPublicKeysWithExponent3>, nullptr, kOnlyInMainFile},
      {Item<&K::MaximumPasswordOnlyAttempts>},
      {Item<&K::AllowAutomaticPublicKeySaving>, nullptr, kOnlyInMainFile},
      {Item<&K::LogFilesMaintained>, nullptr, kOnlyInMainFile},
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
      {Item<&K::ConnectionFilterTable>, &K::CheckFilter<&K::ConnectionFilterTable>},
      {Item<&K::PortForwardFilterTable>, &K::CheckFilter<&K::PortForwardFilterTable>},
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
      {Item<&K::SFTPVirtualDirectories>, &K::NotePlace},
      {Item<&K::HostKeyDatabaseLocation>},
      {Item<&K::FireFileTriggersOnError>},
      {Item<&K::UseShortUsernameForTriggers>},
      {Item<&K::SendDisconnectErrorsToClient>, nullptr, kOnlyInMainFile},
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
      {Item<&K::ConcurrentTriggerActionLimitEnabled>, nullptr, kOnlyInMainFile},
      {Item<&K::ConcurrentTriggerActionLimit>, &K::CheckTriggerLimit, kOnlyInMainFile},
      {Item<&K::ChrootUsers>, &K::CheckChrootUsers},
      {Item<&K::ChrootGroups>, &K::CheckChrootGroups},
      {Item<&K::RemoveDuplicatePathSeparators>},
      {Item<&K::MaximumConnectionsPerUser>, nullptr, kOnlyInMainFile},
      {Item<&K::SubconfigurationNetworkMap>, nullptr, kOnlyInMainFile},
      {Item<&K::SubconfigurationUserMap>, nullptr, kOnlyInMainFile},
      {Item<&K::AuthenticationsAllowed>, &K::CheckMethods},
      {Item<&K::AuthenticationsRequired>},
      {Item<&K::EnableDeprecatedGssapi>},
      {Item<&K::EnableSharingForSFTPOpen>, &K::CheckSharing},
      {Item<&K::UseServerTimestampforSFTPUploads>},
      {Item<&K::SFTPSendQueueByteLimit>, nullptr, kOnlyInMainFile},
      {Item<&K::SessionChannelWindowSize>, &K::CheckChannelSizes},
      {Item<&K::SessionChannelMaximumPacket>, &K::CheckChannelSizes},
      {Item<&K::SSH2ChannelLimit>},
      {Item<&K::EnableBSMAuditLogging>, nullptr, kOnlyInMainFile},
      {Item<&K::SyslogFacility>},
      {Item<&K::SyslogServer>, nullptr, kOnlyInMainFile},
      {Item<&K::SyslogSetting>, nullptr, kOnlyInMainFile},
      {Item<&K::SubsystemList>, &K::KeepValidEntries<&K::SubsystemList, IsSubsystem>,
       kOnlyInMainFile},
      {Item<&K::UseRenameSystemCall>},
      {Item<&K::SFTPIgnoreCreatePermissions>},
      {Item<&K::X11AllowForwarding>},
      {Item<&K::X11UseLocalhost>},
      {Item<&K::X11DisplayOffset>},
      {Item<&K::X11ListenAddresses>},
      {Item<&K::XAuthLocation>, nullptr, kOnlyInMainFile},
      {Item<&K::DefaultUmask>, &K::CheckUmask, kOnlyInMainFile},
      {Item<&K::EnableUmaskDiscovery>, nullptr, kOnlyInMainFile},
      {Item<&K::RestrictSFTPToHome>, &K::NotePlace},
      {Item<&K::ResolveHostnamesForUtmp>, nullptr, kOnlyInMainFile},
      {Item<&K::DenyRoot>, nullptr, kOnlyInMainFile},
      {Item<&K::PublickeyPathPermissionChecking>, nullptr, kOnlyInMainFile},
      {Item<&K::PidFilename>, nullptr, kOnlyInMainFile},
      {Item<&K::FTPSPidFilename>, nullptr, kOnlyInMainFile},
      {Item<&K::HTTPSPidFilename>, nullptr, kOnlyInMainFile},
      {Item<&K::RedirectHTTPListenAddressesToHTTPS>, nullptr, kOnlyInMainFile},
      {Item<&K::EncodeAuthDataAsUTF8>, nullptr, kOnlyInMainFile},
      {Item<&K::FTPSImplicitListenAddressesV2>, nullptr, kOnlyInMainFile},
      {Item<&K::FTPSExplicitListenAddressesV2>, nullptr, kOnlyInMainFile},
      {Item<&K::FTPSEnablePassivePortRange>, nullptr, kOnlyInMainFile},
      {Item<&K::FTPSPassivePortRangeMinimum>, nullptr, kOnlyInMainFile},
      {Item<&K::FTPSPassivePortRangeMaximum>, nullptr, kOnlyInMainFile},
      {Item<&K::FTPSAlternatePASVAddress>,
       &K::KeepValidEntries<&K::FTPSAlternatePASVAddress, IsIPv4Address>, kOnlyInMainFile},
      {Item<&K::FTPSUseAlternatePASVAddress>, nullptr, kOnlyInMainFile},
      {Item<&K::FTPSSYSTResponse>, nullptr, kOnlyInMainFile},
      {Item<&K::HTTPSRealmName>, nullptr, kOnlyInMainFile},
      {Item<&K::HTTPListenAddresses>, nullptr, kOnlyInMainFile},
      {Item<&K::HTTPSListenAddresses>, nullptr, kOnlyInMainFile},
      {Item<&K::HTTPSRedirectHostname>, &K::KeepValidEntries<&K::HTTPSRedirectHostname, IsHostName>,
       kOnlyInMainFile},
      {Item<&K::HTTPChunkSizeThreshold>},
      {Item<&K::HTTPSHardExpireTimeout>, nullptr, kOnlyInMainFile},
      {Item<&K::HTTPSEnablePUT>, nullptr, kOnlyInMainFile},
      {Item<&K::HTTPSEnableDELETE>, nullptr, kOnlyInMainFile},
      {Item<&K::HTTPSEnableHEAD>, nullptr, kOnlyInMainFile},
      {Item<&K::HTTPSEnableOPTIONS>, nullptr, kOnlyInMainFile},
      {Item<&K::HTTPSUseSingleSignOn>},
      {Item<&K::EnabledTLSVersions>, &K::CheckTlsVersions, kOnlyInMainFile},
      {Item<&K::ServerPrincipleName>, nullptr, kOnlyInMainFile},
      {Item<&K::SftpHashAlgorithms>},
      {Item<&K::ForceSftpVersion>, &K::ClampUnlessOff<&K::ForceSftpVersion, 3, 6>},
      {Item<&K::EnvironmentVariableFilter>,
       &K::KeepValidEntries<&K::EnvironmentVariableFilter, IsVariableName>, kOnlyInMainFile},
      {Item<&K::TransportWriteBufferSize>, nullptr, kOnlyInMainFile},
      {Item<&K::TransportWriteBufferCount>, nullptr, kOnlyInMainFile},
      {Item<&K::TransportReceiveBufferSize>, nullptr, kOnlyInMainFile},
      {Item<&K::TransportReceiveBufferCount>, nullptr, kOnlyInMainFile},
      {Item<&K::PortForwardReceiveWindow>, nullptr, kOnlyInMainFile},
      {Item<&K::PortForwardMaxPacket>, nullptr, kOnlyInMainFile},
      {Item<&K::PortForwardBufferCount>, nullptr, kOnlyInMainFile},
      {Item<&K::PortForwardBufferSize>, nullptr, kOnlyInMainFile},
      {Item<&K::BandwidthLimit>},
  };
  return kOptions;
}

// Stores a corrected value and reports it if there is a file to point to. The value arrives as
// int64_t and is cast to the option's own type, so the bounds in the table must fit that type:
// UINT32_MAX suits a uint32_t option, but not an int32_t one.
template <class Item>
static void Correct(Item& item, int64_t value, IParser* parser, IReportMessageParams& report) {
  item.SetValue(static_cast<std::decay_t<decltype(item.GetValue())>>(value));
  // Values from the settings store are corrected silently: the report stays untouched.
  if (!parser) return;
  // Fail sets the message, so the insert with the value now in force has to follow it.
  parser->Fail(report, msg::OptionOutOfRange);  // only a warning, as the callers answer true
  report.AddInsert(std::to_string(value).c_str());
}

// Moves a value to the nearer bound and never refuses it. For KeyReExchangeTimeout, with bounds of
// 600 and 604800, a value of 60 becomes 600 and gives a warning, while 3600 stays and gives none.
template <auto kItem, int64_t kMinimum, int64_t kMaximum>
bool KovelConfig::Clamp(VProfileData&, IParser* parser, IReportMessageParams& report) {
  auto& item = this->*kItem;
  // int64_t holds the values of both int32_t and uint32_t options, so a negative number compares
  // as negative and UINT32_MAX can serve as an upper bound.
  const int64_t value = item.GetValue();
  const int64_t inRange = std::clamp(value, kMinimum, kMaximum);
  if (inRange != value) Correct(item, inRange, parser, report);
  return true;
}

// For options where 0 has a meaning of its own and must not be raised to the minimum. With the
// bounds 3 and 6 of ForceSftpVersion, 0 stays 0, 2 becomes 3 and 7 becomes 6.
template <auto kItem, int64_t kMinimum, int64_t kMaximum>
bool KovelConfig::ClampUnlessOff(VProfileData& item, IParser* parser,
                                 IReportMessageParams& report) {
  return (this->*kItem).GetValue() == 0 || Clamp<kItem, kMinimum, kMaximum>(item, parser, report);
}

// Only in the configuration file, a 0 switches the limit off.
template <auto kItem, int64_t kMinimum, int64_t kMaximum>
bool KovelConfig::ClampUnlessOffInFile(VProfileData& item, IParser* parser,
                                       IReportMessageParams& report) {
  // An AuthenticationTimeout of 0 therefore stays 0 if a file gives it, but becomes 30 if it comes
  // from the settings store. Other values are treated alike: 10 becomes 30 in both cases.
  return parser ? ClampUnlessOff<kItem, kMinimum, kMaximum>(item, parser, report)
                : Clamp<kItem, kMinimum, kMaximum>(item, parser, report);
}

// A level out of range gets the default instead of the nearer bound: both 0 and 12 become 5.
bool KovelConfig::CheckCompressionLevel(VProfileData&, IParser* parser,
                                        IReportMessageParams& report) {
  constexpr int kFastest = 1, kDefault = 5, kSmallest = 9;
  if (CompressionLevel < kFastest || CompressionLevel > kSmallest)
    Correct(CompressionLevel, kDefault, parser, report);
  return true;
}

// Runs after either of the two options was read and adjusts both each time. This does no harm, as
// a second run changes nothing, and so the order of the options doesn't matter. The corrections
// are silent. A packet size of 1048576 becomes 262144 and a window of 100 becomes 256; the window
// has no upper bound here.
bool KovelConfig::CheckChannelSizes(VProfileData&, IParser*, IReportMessageParams&) {
  constexpr uint32_t kSmallest = 256, kLargestPacket = 256 * 1024;
  SessionChannelWindowSize.SetValue(std::max(kSmallest, SessionChannelWindowSize.GetValue()));
  SessionChannelMaximumPacket.SetValue(
      std::clamp(SessionChannelMaximumPacket.GetValue(), kSmallest, kLargestPacket));
  return true;
}

// Any value other than 0, 1 and 2 silently becomes 2, which is also the default in the class.
bool KovelConfig::CheckSharing(VProfileData&, IParser*, IReportMessageParams&) {
  if (EnableSharingForSFTPOpen < 0 || EnableSharingForSFTPOpen > 2) {
    EnableSharingForSFTPOpen.SetValue(2);
  }
  return true;
}

// A 0 doesn't switch this limit off: it silently brings back the default number. Switching is left
// to ConcurrentTriggerActionLimitEnabled.
bool KovelConfig::CheckTriggerLimit(VProfileData&, IParser*, IReportMessageParams&) {
  if (ConcurrentTriggerActionLimit == 0) {
    ConcurrentTriggerActionLimit.SetValue(defaults::ConcurrentTriggerActions());
  }
  return true;
}

// Ends a check with a refusal, so callers can return its result directly. With a parser, Fail
// fills the report; without one there is no file or line to add, and the reason is copied as it
// is.
static bool Refuse(IParser* parser, const VReportMessageParams& reason,
                   IReportMessageParams& report) {
  if (parser) return parser->Fail(report, reason);
  report.CopyFrom(&reason);
  return false;
}

// Refuses a list without a valid entry. As an empty list it would refuse all users.
static bool RefuseEntries(const VProfileData& option, const VUnicodeString& valid, IParser* parser,
                          IReportMessageParams& report) {
  // GetName is the name in the settings store. With a file, the message uses GetOptionName
  // instead, so that the reader finds the option there.
  const VUnicodeString name = parser ? option.GetOptionName() : VUnicodeString(option.GetName());
  return Refuse(parser, VReportMessageParams(msg::NoValidEntry).With(name).With(valid), report);
}

// Reports entries that are ignored or were left out. It answers true in both branches, so a check
// that ends with it warns and lets reading go on. The two branches need different messages, as
// only a file has a name and a line number.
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
  // The last insert in both cases: the fourth with a file, the second without. The order of the
  // inserts must match the text of the message.
  report.AddInsert(invalid.c_str());
  return true;
}

// Returns the names that were given but are not in the other list, in the order given. From
// «a,b,c» and «a,c» it returns «b». Whole names are compared, and a missing name that was given
// twice is returned twice.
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

// Keeps the names that the SSH library knows. If none is left, or the list is meant to change the
// defaults, the option is refused.
template <auto kItem, auto kTable>
bool KovelConfig::CheckAlgorithms(VProfileData& option, IParser* parser,
                                  IReportMessageParams& report) {
  // Shared by all lists of algorithms: kItem is the option and kTable the table of the SSH library
  // that its names are looked up in.
  Algorithms& item = this->*kItem;
  const SSH::AlgorithmTable& table = SSH2::GetAlgorithmTables().*kTable;
  // A copy, because SetValue below overwrites the option, and the original names are still needed
  // to find those that were dropped.
  const VString names(item.GetValue());
  const VString known = SSH::IntersectAlgorithmList(
      names, table, AllowSHA1AlgorithmsForRSAKeys ? SSH::SshRsa::Allow : SSH::SshRsa::Drop);
  // Happens before the decision, so after a refusal the option no longer holds what was given.
  item.SetValue(VUnicodeString(known));
  const VArray<VString> missing = FindMissing(names, known);
  // Both conditions count. An empty list misses no name, but it leaves no algorithm either and is
  // refused below.
  if (!known.IsEmpty() && missing.IsEmpty()) return true;
  // In sshd_config, «+3des-cbc,aes128-cbc» adds both to the defaults. Here, only aes128-cbc would
  // be left.
  const bool isChange =
      !names.IsEmpty() && std::string_view("+-^").find(names[0]) != std::string_view::npos;
  // If only aes128-cbc is known, «foo,aes128-cbc» gives a warning and keeps aes128-cbc, «foo» is
  // refused, and «+aes128-cbc» is refused too, as the sign is part of the name that is looked up.
  const bool isRefused = known.IsEmpty() || isChange;

  // Both kinds of refusal list the names that would be accepted, so that the user can choose from
  // them.
  const VString valid = SSH::JoinEnabledNames(table);
  if (!parser) {
    return isRefused
               ? RefuseEntries(option, VUnicodeString(valid), parser, report)
               : WarnOfEntries(option, VUnicodeString(VJoinStrings(missing, ",")), parser, report);
  }
  // A change of the defaults is tested first, since «+aes128-cbc» also leaves no known name and
  // would otherwise get the less helpful message about invalid algorithms. All three messages
  // receive the same inserts in the same order, so their texts can be chosen freely here.
  report.Reset(isChange          ? msg::DefaultsNotChangeable
               : known.IsEmpty() ? msg::NoValidAlgorithm
                                 : msg::AlgorithmsNotValid);
  report.AddInsert(option.GetOptionName().c_str());
  report.AddInsert(parser->GetFileName().c_str());
  report.AddInsert(std::to_string(parser->GetLineNumber()).c_str());
  report.AddInsert(valid.c_str());
  report.AddInsert(VJoinStrings(missing, ",").c_str());
  return !isRefused;
}

// For lists that keep invalid entries, which match nothing: only warns of them.
template <auto kItem>
bool KovelConfig::CheckEntries(VProfileData& option, IParser* parser,
                               IReportMessageParams& report) {
  const VUnicodeString& invalid = (this->*kItem)->GetInvalidEntries();
  return invalid.IsEmpty() || WarnOfEntries(option, invalid, parser, report);
}

// KeepValidEntries also serves options that hold one text, as a list of one entry.
static VStringArray ToList(const VStringArray& list) {
  return list;
}
// An empty text becomes an empty list instead of a list with one empty entry. Thus an option that
// was left empty has nothing to validate and gives no warning.
static VStringArray ToList(const VUnicodeString& text) {
  return text.IsEmpty() ? VStringArray() : VStringArray{text.c_str()};
}
// The result is an argument and not a return value so that the type of the option can select the
// overload.
static void FromList(VStringArray& out, const VStringArray& list) {
  out = list;
}
// The list has one entry at most, as it comes from ToList. If that entry was invalid, the option
// becomes an empty text.
static void FromList(VUnicodeString& out, const VStringArray& list) {
  out = list.IsEmpty() ? VUnicodeString() : list[0];
}

// Leaves out invalid entries, which would have no effect.
template <auto kItem, bool (*kIsValid)(const VUnicodeString& entry)>
bool KovelConfig::KeepValidEntries(VProfileData& option, IParser* parser,
                                   IReportMessageParams& report) {
  // A copy of the option's own type, list or text. That type selects the overloads of ToList and
  // FromList.
  auto value = (this->*kItem).GetValue();
  VStringArray valid, invalid;
  for (const VUnicodeString& entry : ToList(value)) {
    (kIsValid(entry) ? valid : invalid).Add(entry);
  }
  // If nothing is invalid, the option isn't written at all.
  if (invalid.IsEmpty()) return true;
  FromList(value, valid);
  (this->*kItem).SetValue(std::move(value));
  return WarnOfEntries(option, VJoinStrings(invalid, L", "), parser, report);
}

bool KovelConfig::CheckTlsVersions(VProfileData& option, IParser* parser,
                                   IReportMessageParams& report) {
  // Asks the option itself, not its value as CheckEntries does, so that template can't be used
  // here.
  const VUnicodeString invalid = EnabledTLSVersions.GetInvalidEntries();
  return invalid.IsEmpty() || WarnOfEntries(option, invalid, parser, report);
}

// An empty list is valid: the daemon then offers every algorithm that its keys support.
bool KovelConfig::CheckHostKeyAlgorithms(VProfileData& option, IParser* parser,
                                         IReportMessageParams& report) {
  // The empty list must be accepted before CheckAlgorithms sees it, as that function refuses a
  // list without a known name.
  return HostKeyAlgorithms->IsEmpty() ||
         CheckAlgorithms<&KovelConfig::HostKeyAlgorithms, &SSH::AlgorithmTables::serverHostKey>(
             option, parser, report);
}

// Leaves out unknown methods, and refuses a list that has no others. An empty list may be intended,
// and only gives a warning.
bool KovelConfig::CheckMethods(VProfileData& option, IParser* parser,
                               IReportMessageParams& report) {
  static const VStringArray kMethods = {
      L"password", L"publickey", L"keyboard-interactive", L"gssapi-with-mic", L"gssapi-keyex",
      L"gssapi",   L"none"};
  // Sorts the methods and keeps their order. «password, pasword» leaves password and warns of the
  // other; «pasword» alone is refused; an empty list stays empty.
  VStringArray known, unknown;
  for (const VUnicodeString& method : AuthenticationsAllowed.GetValue()) {
    (kMethods.Find(method.c_str()) != VStringArray::npos ? known : unknown).Add(method);
  }
  if (unknown.IsEmpty()) {
    if (known.IsEmpty() && parser) parser->Warn(msg::NoMethodAllowed, option.GetOptionName());
    return true;
  }
  // Without this refusal, a list with nothing but misspelt methods would turn into an empty one
  // and nobody could log in.
  if (known.IsEmpty()) {
    return RefuseEntries(option, VJoinStrings(kMethods, L", "), parser, report);
  }
  AuthenticationsAllowed.SetValue(std::move(known));
  return WarnOfEntries(option, VJoinStrings(unknown, L", "), parser, report);
}

// Looks up each name and logs what is wrong with it. The warnings go straight to the log, as there
// may be one for every name and a report holds a single message. The names stay in the option,
// whatever the result.
static void WarnOfUnknown(const VStringArray& names, bool isGroup, const IParser* parser) {
  for (const VUnicodeString& name : names) {
    AccessControlPrincipal principal;
    const PrincipalLookup lookup = principal.Resolve(VString(name), isGroup, nullptr);
    // Fetched directly after Resolve, before another call can replace the last error. It is also
    // kept in a variable because the reason below may point to its text.
    const VReportMessageParams error(VGetLastError());
    // Each name has its own place, as the entries of a list may stand on different lines. Names
    // from the settings store get an empty place.
    const ConfigPlace place = parser ? parser->FindPlace(name) : ConfigPlace();
    if (lookup == PrincipalLookup::Found) {
      principal.WarnOfSpelling(VString(name), place);
      continue;
    }
    const wchar_t* reason = isGroup ? L"Group not found" : L"User not found";
    // If the lookup itself failed, nobody knows whether the account exists, so the warning gives
    // the system's error instead of «not found».
    if (lookup == PrincipalLookup::SystemError) reason = error.GetSingleLineTextTrimmed();
    VReportMessageParams warning = place.Describe(
        VReportMessageParams(isGroup ? msg::ChrootGroupNotFound : msg::ChrootUserNotFound)
            .With(name)
            .With(reason));
    LogConfigWarning(warning);
  }
}

// A missing account is only a warning, as it may be created later.
bool KovelConfig::CheckLocalUser(VProfileData& option, IParser* parser,
                                 IReportMessageParams& report) {
  // Only a definite NotFound gives a warning. If the lookup fails for another reason, the name is
  // accepted without a message.
  const VUnicodeString& name = UserDatabaseLocalUserName;
  return name.IsEmpty() ||
         AccessControlPrincipal().Resolve(VString(name), /*isGroup=*/false, nullptr) !=
             PrincipalLookup::NotFound ||
         WarnOfEntries(option, name, parser, report);
}

// Always answers true and leaves the report alone, because WarnOfUnknown has logged its warnings
// already.
bool KovelConfig::CheckChrootUsers(VProfileData&, IParser* parser, IReportMessageParams&) {
  WarnOfUnknown(ChrootUsers, false, parser);
  return true;
}

bool KovelConfig::CheckChrootGroups(VProfileData&, IParser* parser, IReportMessageParams&) {
  WarnOfUnknown(ChrootGroups, true, parser);
  return true;
}

// A peer that no entry matches is refused, so a table that only denies refuses all.
template <auto kItem>
bool KovelConfig::CheckFilter(VProfileData& option, IParser* parser, IReportMessageParams& report) {
  const ProfileFilterList& table = this->*kItem;
  // Here the table itself decides, and an invalid one is refused. With a file, this function only
  // warns and answers true at each of its exits.
  if (!parser) return table.Validate(report);  // nothing has checked entries of the settings store
  // An empty table may be intended, unless it refuses all clients.
  if (table->IsEmpty() && kItem != &KovelConfig::ConnectionFilterTableV2) return true;
  // The checks below look at the filter built from the table, and thus at the entries as they will
  // be applied to peers.
  const ConnectionFilterList filter = table.CreateFilterList(msg::ConnectionFilterNotValid);
  // Also true for a filter without entries, which is how an empty ConnectionFilterTableV2 gets its
  // warning. The return matters: a filter that admits nobody would otherwise also be examined
  // family by family.
  if (std::ranges::none_of(filter.GetEntries(), &ConnectionFilterListEntry::AllowsSomebody)) {
    parser->Warn(msg::FilterAllowsNothing, option.GetOptionName());
    return true;
  }
  // For each family, the pattern that covers all its addresses and the name of the other family,
  // which the two messages use.
  static constexpr struct {
    int family;
    const wchar_t *name, *all, *other;
  } kFamilies[] = {{AF_INET, L"IPv4", L"0.0.0.0/0", L"IPv6"},
                   {AF_INET6, L"IPv6", L"::/0", L"IPv4"}};
  for (const auto& [family, name, all, other] : kFamilies) {
    if (filter.ForgetsFamily(family)) {
      parser->Warn(msg::FilterForgetsFamily, option.GetOptionName(), {name, all});
    } else if (filter.RestrictsFamily(family)) {
      parser->Warn(msg::FilterRestrictsFamily, option.GetOptionName(), {other, name});
    }
  }
  return true;
}

// Ignores the case of the path, which is passed by value because MakeUpper changes it. The name
// must be given in capitals. It is searched as a part of the text, so «$USERNAME» also counts as
// «$USER».
static bool HasVariable(VUnicodeString path, const wchar_t* name) {
  path.MakeUpper();
  return path.Find(name) != -1;
}

bool KovelConfig::CheckKeyFolder(VProfileData& option, IParser* parser, IReportMessageParams&) {
  // All that follows is a warning with a place in the file, so there is nothing to do without a
  // parser. An empty folder has no variables to look at.
  if (!parser || PublicKeyFolder->IsEmpty()) return true;
  WarnOfUnknownVariables(PublicKeyFolder, *parser);
  // Without one of these variables the path is the same for every user, and so all would share one
  // folder of keys.
  if (!HasVariable(PublicKeyFolder, L"$HOME") && !HasVariable(PublicKeyFolder, L"$USER")) {
    parser->Warn(msg::KeyFolderOfAll, option.GetOptionName());
  } else if (PublicKeyFolder->Right(16).CompareNoCase(L"/authorized_keys") == 0) {
    // Reached by a path such as «$HOME/.ssh/authorized_keys», which names a file of keys where a
    // folder is expected. The 16 is the length of the compared text with its slash, so both must
    // change together; the slash keeps «my_authorized_keys» from matching.
    parser->Warn(msg::KeyFolderIsFile, option.GetOptionName());
  }
  return true;
}

bool KovelConfig::CheckHomeTemplate(VProfileData& option, IParser* parser, IReportMessageParams&) {
  if (!parser || UserDatabaseHomeDirectory->IsEmpty()) return true;
  WarnOfUnknownVariables(UserDatabaseHomeDirectory, *parser);
  // Unlike in CheckKeyFolder, $HOME doesn't count here, since this option is what determines the
  // home directory. Only $USER makes the path differ between users.
  if (!HasVariable(UserDatabaseHomeDirectory, L"$USER")) {
    parser->Warn(msg::HomeOfAll, option.GetOptionName());
  }
  return true;
}

bool KovelConfig::CheckUmask(VProfileData&, IParser* parser, IReportMessageParams& report) {
  // Refused instead of corrected, unlike most numbers here. The limit is octal: 0777 is 511, so
  // 01000, which is 512, is too large.
  if (DefaultUmask <= 0777) return true;
  VReportMessageParams reason(msg::UmaskNotValid);
  // Octal with at least three digits, the way a umask is usually written: 01000 appears as 1000.
  reason.AddFormattedInsert(L"%1!03o!", DefaultUmask);
  return Refuse(parser, reason, report);
}

bool KovelConfig::NotePlace(VProfileData&, IParser* parser, IReportMessageParams&) {
  // The check of both RestrictSFTPToHome and SFTPVirtualDirectories. The one read later overwrites
  // the place, and no conflict is reported yet. Without a parser, the place stays as it was.
  if (parser) notedPlace_ = {parser->GetFileName(), parser->GetLineNumber()};
  return true;
}

bool KovelConfig::CheckHomeOrRoots(IReportMessageParams& error) const {
  if (!RestrictSFTPToHome || SFTPVirtualDirectories->empty()) return true;
  const auto reason = notedPlace_.Describe(VReportMessageParams(msg::HomeOrVirtualDirectories));
  error.CopyFrom(&reason);
  return false;
}
