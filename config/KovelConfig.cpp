#include "config/KovelConfig.h"

#include <pwd.h>
#include <unistd.h>

#include <algorithm>
#include <cwctype>

#include "Library/VUtils/log/Report.h"
#include "Library/VUtils/net/InternetAddress.h"
#include "Library/VUtils/text/Encoding.h"
#include "Library/VUtils/text/Tokenize.h"
#include "config/ConfigMessages.h"
#include "config/accounts/ListedUser.h"
#include "config/accounts/LoginShell.h"
#include "config/accounts/UserDatabaseFile.h"
#include "config/profile/ProfileStore.h"
#include "ssh/algorithms/AlgorithmTables.h"

KovelConfig::KovelConfig() = default;
KovelConfig::KovelConfig(const KovelConfig&) = default;
KovelConfig::~KovelConfig() = default;

bool KovelConfig::Load(const wchar_t* path, IReportMessageParams& error, AccountScope accounts) {
  ForgetConfigWarnings();
  const std::unique_ptr<VProfileKey> store = OpenProfileStore();
  const bool isRead = store ? LoadKey(*store->OpenSubKey(L"Server"), error)
                            : ReadFile(ConfigText::Read(path), error);
  if (!isRead) return false;
  ReadSubconfigurations();
  // Only here: a sub-configuration must not enable a database that the daemon has refused.
  UserDatabaseFile.EnableDatabase(EnableUserDatabase);
  WarnOfMissingSwitches();
  uint32_t versions = kDefaultTlsVersions;
  EnabledTLSVersions.GetVersionMask(versions);
  if (versions == 0) WarnOfConfig(msg::NoTlsVersion);
  if (ConnectionLimit == 0) WarnOfConfig(msg::LimitForNobody);  // for some users it makes sense
  if (!Complete(error, accounts)) return false;
  WarnOfLimitedMembers();
  return true;
}

bool KovelConfig::LoadKey(VProfileKey& key, IReportMessageParams& error) {
  // Older versions kept the addresses of the FTPS daemon as texts, with one certificate for all.
  VUnicodeString certificate;
  key.ReadString(L"FTPS Certificate Path", certificate);
  const auto takeOlderList = [&](ProfileFtpsListenAddresses& item, const wchar_t* olderName) {
    VStringArray addresses = defaults::AnyAddress();
    key.ReadMultiString(olderName, addresses);
    FtpsListenAddressArray list(addresses);
    for (FtpsListenAddress& entry : list) entry.certificatePath = certificate;
    item.SetValue(std::move(list));
  };
  takeOlderList(FTPSImplicitListenAddressesV2, L"FTPS Implicit Listen Addresses");
  takeOlderList(FTPSExplicitListenAddressesV2, L"FTPS Explicit Listen Addresses");

  for (VProfileData* item :
       {&EnableDomainControllerUser, &LaunchRemoteExecUsingCommandShell, &ForceTTYMode,
        &DisableExtraNewlineInTTYMode, &ForceScreenScrapeMode, &UseUNIXFormatForSFTPFileListing}) {
    item->LoadFromKey(key);
  }
  return ReadKey(key, error);
}

// Sets what follows from the options; again after each sub-configuration.
bool KovelConfig::Complete(IReportMessageParams& error, AccountScope accounts) {
  if (!CheckHome(error)) return false;
  WarnOfReplacedRules();
  FillInFromOlderOptions();
  CompleteAddresses();
  SetTriggers();
  WarnOfRequiredMethods();
  WarnOfPassivePorts();
  WarnOfEmptiedRoots();
  WarnOfQuotedPasswords();
  WarnOfShellCommands();
  return ResolveAccessLists(accounts, error);
}

bool KovelConfig::IsGiven(const VProfileData& item) {
  return !item.IsDirty();
}

std::array<VProfileData*, 4> KovelConfig::GetAccessLists() {
  return {&SFTPVirtualDirectories, &AccessControl, &SFTPCommandControl, &SubconfigurationUserMap};
}

void KovelConfig::FillInFromOlderOptions() {
  if (!IsGiven(ListenAddresses)) ListenAddresses.SetValue(ListenV4Addresses);
  if (!IsGiven(HostKeyFilenames) && !HostKeyFilename->IsEmpty()) {
    HostKeyFilenames.SetValue({HostKeyFilename->c_str()});
  }
  // An empty one would refuse every client.
  if (!IsGiven(ConnectionFilterTableV2) && !ConnectionFilterTable->IsEmpty()) {
    ConnectionFilterTableV2.SetValue(ConnectionFilterTable);
  }
  if (!IsGiven(PortForwardFilterTableV2) && IsGiven(PortForwardFilterTable)) {
    PortForwardFilterTableV2.SetValue(PortForwardFilterTable);
  }
  if (IsGiven(IdleTimeout)) {
    if (!IsGiven(SSH2IdleTimeout)) SSH2IdleTimeout.SetValue(IdleTimeout);
    if (!IsGiven(FTPSIdleTimeout)) FTPSIdleTimeout.SetValue(IdleTimeout);
  }
  // Once the default, before there was zlib@openssh.com.
  if (Compressions == L"zlib,none" || Compressions == L"none,zlib") {
    Compressions.SetValue(defaults::Compressions());
  }
}

static void AddPort(VUnicodeString& text, uint16_t port) {
  const AddressPointer address = ParseInternetAddress(text.c_str());
  if (!address || address->GetPort() != 0) return;
  address->SetPort(port);
  text = address->ToString(true);
}

template <class Item>
static void AddPorts(Item& item, uint16_t port) {
  auto list = item.GetValue();
  for (auto& entry : list) AddPort(entry.address, port);
  item.SetValue(std::move(list));
}

void KovelConfig::CompleteAddresses() {
  VStringArray addresses = ListenAddresses;
  for (VUnicodeString& address : addresses) AddPort(address, Port);
  ListenAddresses.SetValue(std::move(addresses));
  constexpr uint16_t kFtpsPort = 990, kFtpPort = 21, kHttpPort = 80, kHttpsPort = 443;
  AddPorts(FTPSImplicitListenAddressesV2, kFtpsPort);
  AddPorts(FTPSExplicitListenAddressesV2, kFtpPort);
  AddPorts(HTTPListenAddresses, kHttpPort);
  AddPorts(HTTPSListenAddresses, kHttpsPort);

  HttpListenAddressArray redirected = HTTPListenAddresses;
  redirected.redirectToHttps = RedirectHTTPListenAddressesToHTTPS;
  HTTPListenAddresses.SetValue(std::move(redirected));

  if (!IsGiven(X11ListenAddresses) || X11ListenAddresses->IsEmpty()) {
    X11ListenAddresses.SetValue({X11UseLocalhost ? L"127.0.0.1" : L"0.0.0.0"});
  }
}

static constexpr struct {
  TriggerEvent event;
  KovelConfig::Text KovelConfig::*command;
} kCommands[] = {
    {TriggerEvent::Login, &KovelConfig::LoginCommand},
    {TriggerEvent::Logout, &KovelConfig::LogoutCommand},
    {TriggerEvent::AuthenticationFailedMax, &KovelConfig::FailedAuthCommand},
    {TriggerEvent::NoVirtualRoots, &KovelConfig::NoVirtualDirectoriesCommand},
    {TriggerEvent::Upload, &KovelConfig::UploadCommand},
    {TriggerEvent::UploadFailed, &KovelConfig::UploadFailedCommand},
    {TriggerEvent::Download, &KovelConfig::DownloadCommand},
    {TriggerEvent::DownloadFailed, &KovelConfig::DownloadFailedCommand},
    {TriggerEvent::FileRename, &KovelConfig::FileRenameCommand},
    {TriggerEvent::FileDelete, &KovelConfig::FileDeleteCommand},
    {TriggerEvent::FolderCreate, &KovelConfig::FolderCreateCommand},
    {TriggerEvent::FolderRename, &KovelConfig::FolderRenameCommand},
    {TriggerEvent::FolderDelete, &KovelConfig::FolderDeleteCommand},
};

void KovelConfig::SetTriggers() {
  for (const auto& [event, command] : kCommands) triggers_.SetCommand(event, this->*command);
  if (!IsGiven(UploadCommand)) triggers_.SetCommand(TriggerEvent::Upload, SFTPUploadCommand);
  if (!IsGiven(DownloadCommand)) triggers_.SetCommand(TriggerEvent::Download, SFTPDownloadCommand);
}

void KovelConfig::WarnOfRequiredMethods() const {
  if (AuthenticationsAllowed->IsEmpty()) return;
  VArray<VUnicodeString> missing;
  for (const VUnicodeString& method : AuthenticationsRequired.GetValue()) {
    if (AuthenticationsAllowed->Find(method.c_str()) == VStringArray::npos) missing.Add(method);
  }
  if (missing.IsEmpty()) return;
  WarnOfConfig(msg::RequiredMethodsNotAllowed, VJoinStrings(missing, L", "));
}

// Values and the switches that put them in force.
void KovelConfig::WarnOfMissingSwitches() const {
  const auto warn = [](const VProfileData& option, const wchar_t* missing) {
    WarnOfConfig(msg::OptionNeedsOther, option.GetOptionName(), missing);
  };
  const bool hasAccount = !UserDatabaseLocalUserName->IsEmpty();
  if (EnableUserDatabase && !hasAccount) warn(EnableUserDatabase, L"UserDatabaseLocalUserName");
  if (!EnableUserDatabase && hasAccount) warn(UserDatabaseLocalUserName, L"EnableUserDatabase");
  const bool hasUsers = !DenyUsersFile->IsEmpty(), hasHosts = !DenyHostsFile->IsEmpty();
  if (hasUsers && !EnableDenyUsers) warn(DenyUsersFile, L"EnableDenyUsers");
  if (!hasUsers && EnableDenyUsers) warn(EnableDenyUsers, L"DenyUsersFile");
  if (hasHosts && !DenyHostAfterFailure) warn(DenyHostsFile, L"DenyHostAfterFailure");
  if (DenyHostsTemporarily && !DenyHostAfterFailure) {
    warn(DenyHostsTemporarily, L"DenyHostAfterFailure");
  }
  if (!hasHosts && !DenyHostsTemporarily && DenyHostAfterFailure) {
    warn(DenyHostAfterFailure, L"DenyHostsTemporarily or DenyHostsFile");
  }
  const bool hasLimit = ConcurrentTriggerActionLimit != defaults::ConcurrentTriggerActions();
  if (hasLimit && !ConcurrentTriggerActionLimitEnabled) {
    warn(ConcurrentTriggerActionLimit, L"ConcurrentTriggerActionLimitEnabled");
  }
  if (!FTPSEnablePassivePortRange) {
    constexpr const wchar_t* kSwitch = L"FTPSEnablePassivePortRange";
    const bool hasFirst = FTPSPassivePortRangeMinimum != defaults::kFirstPassivePort;
    const bool hasLast = FTPSPassivePortRangeMaximum != defaults::kLastPassivePort;
    if (hasFirst) warn(FTPSPassivePortRangeMinimum, kSwitch);
    if (hasLast) warn(FTPSPassivePortRangeMaximum, kSwitch);
  }
  const bool hasAddress = !FTPSAlternatePASVAddress->IsEmpty();
  if (hasAddress && !FTPSUseAlternatePASVAddress) {
    warn(FTPSAlternatePASVAddress, L"FTPSUseAlternatePASVAddress");
  }
  if (!hasAddress && FTPSUseAlternatePASVAddress) {
    warn(FTPSUseAlternatePASVAddress, L"FTPSAlternatePASVAddress");
  }
}

// Lists that say who or what is refused, but stand beside another one that counts instead.
void KovelConfig::WarnOfReplacedRules() const {
  const auto warn = [](const VProfileData& option, const VProfileData& other) {
    WarnOfConfig(msg::OptionGivesWay, option.GetOptionName(), other.GetOptionName());
  };
  if (!ConnectionFilterTable->IsEmpty() && IsGiven(ConnectionFilterTableV2)) {
    warn(ConnectionFilterTable, ConnectionFilterTableV2);
  }
  if (!PortForwardFilterTable->IsEmpty() && IsGiven(PortForwardFilterTableV2)) {
    warn(PortForwardFilterTable, PortForwardFilterTableV2);
  }
  if (!FileExtensionsAllowed->IsEmpty() && !FileExtensionsDenied->IsEmpty()) {
    warn(FileExtensionsAllowed, FileExtensionsDenied);
  }
  for (const VUnicodeString& subsystem : SubsystemList.GetValue()) {
    if (std::wstring_view(subsystem).starts_with(L"sftp=")) WarnOfConfig(msg::SftpReplaced);
  }
}

void KovelConfig::WarnOfPassivePorts() const {
  if (!FTPSEnablePassivePortRange || FTPSPassivePortRangeMinimum <= FTPSPassivePortRangeMaximum) {
    return;
  }
  WarnOfConfig(msg::PassivePortRangeEmpty, std::to_string(FTPSPassivePortRangeMinimum),
               std::to_string(FTPSPassivePortRangeMaximum));
}

// Whoever comments out the last entry may mean to close it.
void KovelConfig::WarnOfEmptiedRoots() const {
  const bool isEmptied = IsGiven(SFTPVirtualDirectories) && SFTPVirtualDirectories->empty();
  if (isEmptied && !RestrictSFTPToHome) WarnOfConfig(msg::NoVirtualDirectories);
}

// Quotes belong to the password, unlike those around the folder beside it.
void KovelConfig::WarnOfQuotedPasswords() const {
  for (const VirtualRoot& root : SFTPVirtualDirectories.GetValue()) {
    const std::wstring_view password = root.remote.password;
    if (password.starts_with(L'"')) WarnOfConfig(msg::RemotePasswordQuoted, root.alias);
  }
}

// The first variable in a text that a client may choose: $User, or $U for short.
static std::wstring_view FindChosenVariable(std::wstring_view text) {
  static constexpr std::wstring_view kInitials = L"uapnxfoUAPNXFO";
  const auto isName = [](wchar_t ch) { return std::iswalpha(ch) != 0; };
  for (size_t at = text.find(L'$'); at != text.npos; at = text.find(L'$', at + 1)) {
    const auto end = std::find_if_not(text.begin() + at + 1, text.end(), isName);
    const std::wstring_view name = text.substr(at, end - text.begin() - at);
    const bool isCount = name.starts_with(L"$Num"), isProtocol = name == L"$Protocol";
    if (name.size() == 1 || isCount || isProtocol) continue;
    if (kInitials.find(name[1]) != kInitials.npos) return name;
  }
  return {};
}

// «sh -c», «/bin/bash -lc», «su ann -c».
static bool IsForShell(const VArray<VUnicodeString>& words, size_t text) {
  const std::wstring_view option = words[text - 1];
  return option.starts_with(L"-") && !option.starts_with(L"--") && option.ends_with(L"c") &&
         std::any_of(words.begin(), words.begin() + text - 1, [](const VUnicodeString& word) {
           static constexpr std::wstring_view kEndings[] = {L"sh", L"su", L"runuser", L"flock"};
           const std::wstring_view name = word;
           return std::ranges::any_of(kEndings, [name](auto end) { return name.ends_with(end); });
         });
}

// Whoever joins programs as in a shell finds that only the first one runs, and single quotes are
// handed over. And what a shell is to run must hold nothing that a client may choose.
void KovelConfig::WarnOfShellCommands() const {
  static constexpr std::wstring_view kOperators[] = {L"|", L"||", L"&&", L"&",
                                                     L";", L">",  L">>", L"<"};
  for (const auto& [event, command] : kCommands) {
    VArray<VUnicodeString> words;
    VSplitStringQuoted((this->*command)->c_str(), words, L' ');
    for (size_t i = 1; i < words.GetCount(); ++i) {
      const std::wstring_view variable = IsForShell(words, i) ? FindChosenVariable(words[i]) : L"";
      if (variable.empty()) continue;
      WarnOfConfig(msg::ShellRunsVariable, (this->*command).GetOptionName(),
                   VUnicodeString(variable));
    }
    for (const VUnicodeString& word : words) {
      const std::wstring_view text = word;
      if (!text.starts_with(L'\'') && std::ranges::find(kOperators, text) == std::end(kOperators)) {
        continue;
      }
      WarnOfConfig(msg::CommandWithoutShell, (this->*command).GetOptionName(), word);
    }
  }
}

void KovelConfig::WarnOfMissingPaths() const {
  static const VStringArray kBlanks = {L" ", L"\t"}, kQuotes = {L"\"\""};
  VReportMessageParams report;
  const auto check = [&report](const IProfileDataValidator& path) {
    if (!path.Validate(report)) LogConfigWarning(report);
  };
  if (EnableAuthenticationBanner) check(AuthenticationBannerPath);
  check(MOTDPath);
  check(CommonPublicKeyFolder);
  for (const VirtualRoot& root : SFTPVirtualDirectories.GetValue()) {
    std::wstring_view folder = root.directory;
    const size_t variable = folder.find(L'$');
    if (variable != folder.npos) folder = folder.substr(0, folder.rfind(L'/', variable) + 1);
    check(ProfilePathname(SFTPVirtualDirectories.GetName(), VUnicodeString(folder)));
  }
  for (const auto& [event, command] : kCommands) {
    VArray<VUnicodeString> words;
    (this->*command)->Tokenize(words, kBlanks, kQuotes, /*skipEmpty=*/true, /*stripQuotes=*/true);
    if (words.IsEmpty()) continue;
    const ProfileFilename program((this->*command).GetName(), words[0]);
    if (words[0].find(L' ') != words[0].npos && !program.Validate(report)) {
      report.Reset(0);
      WarnOfConfig(msg::CommandIsOneWord, (this->*command).GetOptionName(), words[0]);
    } else if (words[0].find(L'/') == 0) {
      const bool isThere = program.Validate(report);
      if (!isThere) LogConfigWarning(report);
      if (isThere && access(VUnicodeToUTF8(words[0]).c_str(), X_OK) != 0) {
        WarnOfConfig(msg::CommandNotExecutable, (this->*command).GetOptionName(), words[0]);
      }
    }
  }
}

const ::UserDatabaseFile* KovelConfig::GetEnabledDatabase() const {
  const auto& database = UserDatabaseFile.GetUserDatabase();
  return database.IsEnabled() ? &database : nullptr;
}

void KovelConfig::WarnOfSharedAccount() const {
  const auto* const database = GetEnabledDatabase();
  if (!database || ListedUser::IsDirectorySlow()) return;
  UserDatabaseUser anybody;
  anybody.AddGroup(database->GetAllUsersGroup().GetSecurityIdentifier());
  const ListedUser guest(VString(UserDatabaseLocalUserName), anybody);
  for (const VirtualRoot& root : SFTPVirtualDirectories.GetValue()) {
    root.accessList.WarnOfSharedAccount(guest, root_right::kAll);
  }
  AccessControl->WarnOfSharedAccount(guest, access_type::kAll);
  SFTPCommandControl->WarnOfSharedAccount(guest, sftp_command::kAll);

  const passwd* const account = getpwnam(guest.GetAccount().c_str());
  const bool hasShell = account && !IsNoShell(account->pw_shell);
  const bool mayRunIt = AccessControl->IsAccessAllowed(guest, access_type::kShell) ||
                        AccessControl->IsAccessAllowed(guest, access_type::kRemoteExecution);
  if (hasShell && mayRunIt) WarnOfConfig(msg::SharedAccountHasShell, UserDatabaseLocalUserName);
}

void KovelConfig::WarnOfLimitedMembers() const {
  for (const VirtualRoot& root : SFTPVirtualDirectories.GetValue()) {
    root.accessList.WarnOfLimitedMembers(VString(UserDatabaseLocalUserName), GetEnabledDatabase(),
                                         root_right::kAll);
  }
  AccessControlList groups;
  for (const auto& entry : *SubconfigurationUserMap.GetValue()) {
    entry.members.WarnOfMembersOf(groups, VString(UserDatabaseLocalUserName), GetEnabledDatabase());
    groups.AddGroupsOf(entry.members);
  }
}

bool KovelConfig::ResolveAccessLists(AccessControlList::Scope scope, IReportMessageParams& error) {
  const auto* const accounts = GetEnabledDatabase();
  VReportMessageParams outcome;
  error.Reset(0);
  const auto resolve = [&](auto& item) {
    if (resolvesOnlyGiven_ && !IsGiven(item)) return;
    if (!item.ResolveEntries(accounts, scope, outcome)) error.CopyFrom(&outcome);
  };
  resolve(SFTPVirtualDirectories);
  resolve(AccessControl);
  resolve(SFTPCommandControl);
  if (applied_.empty()) resolve(SubconfigurationUserMap);  // the daemon's own is asked
  // Also at each log-in: the account may have joined a group since.
  const bool isNew = !resolvesOnlyGiven_ || std::ranges::any_of(GetAccessLists(), [](auto* item) {
    return IsGiven(*item);
  });
  if (isNew && scope != AccessControlList::Scope::Internal) WarnOfSharedAccount();
  return error.GetMessageId() == 0;
}

bool KovelConfig::ResolveAccessLists() {
  VReportMessageParams error;
  const bool isResolved = ResolveAccessLists(AccessControlList::Scope::All, error);
  if (!isResolved) ReportMessage(topic::kError, error);
  return isResolved;
}

uint16_t KovelConfig::NextPassivePort() const {
  ++lastPassivePort_;
  if (lastPassivePort_ < FTPSPassivePortRangeMinimum ||
      lastPassivePort_ > FTPSPassivePortRangeMaximum) {
    lastPassivePort_ = FTPSPassivePortRangeMinimum;
  }
  return lastPassivePort_;
}

void KovelConfig::EnablePublicKeyAlgorithms() {
  SSH2::SetHostKeyAvailability({
      L"ssh-dss",
      L"ssh-rsa",
      L"rsa-sha2-256",
      L"rsa-sha2-512",
      L"ecdsa-sha2-nistp256",
      L"ecdsa-sha2-nistp384",
      L"ecdsa-sha2-nistp521",
      L"ssh-ed25519",
      L"x509v3-sign-rsa",
      L"x509v3-ssh-rsa",
      L"x509v3-rsa2048-sha256",
      L"x509v3-sign-dss",
      L"x509v3-ssh-dss",
      L"x509v3-ecdsa-sha2-nistp256",
      L"x509v3-ecdsa-sha2-nistp384",
      L"x509v3-ecdsa-sha2-nistp521",
  });
}
