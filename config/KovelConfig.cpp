/*
 * Loads the daemon's settings and brings them into the form in which they are used. Load reads the
 * settings store or, where there is none, the text file; Complete then checks the options
 * together, carries older options over to newer ones, adds missing ports and sets the trigger
 * commands. Access lists are resolved last, against the user database if it is enabled. Since
 * Complete runs again after each sub-configuration, its steps must also work on values that they
 * have completed before.
 */
#include "config/KovelConfig.h"

#include <algorithm>

#include "Library/VUtils/log/Report.h"
#include "Library/VUtils/net/InternetAddress.h"
#include "config/ConfigMessages.h"
#include "config/accounts/UserDatabaseFile.h"
#include "config/profile/ProfileStore.h"
#include "ssh/algorithms/AlgorithmTables.h"

KovelConfig::KovelConfig() = default;
KovelConfig::KovelConfig(const KovelConfig&) = default;
KovelConfig::~KovelConfig() = default;

bool KovelConfig::Load(const wchar_t* path, IReportMessageParams& error) {
  ForgetConfigWarnings();
  const std::unique_ptr<VProfileKey> store = OpenProfileStore();
  // Without a store, the file at path is read instead; the path plays no part otherwise.
  const bool isRead = store ? LoadFromStore(*store->OpenSubKey(L"Server"), error)
                            : ReadFile(ConfigText::Read(path), error);
  if (!isRead) return false;
  // Complete doesn't do this: a sub-configuration must not enable a database whose file the daemon
  // has refused as unsafe.
  UserDatabaseFile.EnableDatabase(EnableUserDatabase);
  if (!Complete(error) || !ResolveAccessLists(AccessControlList::Warnings::Log, error)) {
    return false;
  }
  WarnOfSharedAccount();
  return true;
}

bool KovelConfig::LoadFromStore(VProfileKey& key, IReportMessageParams& error) {
  // Older versions kept the addresses of the FTPS daemon as texts, with one certificate for all. If
  // the store also has the newer lists, ReadKey takes those.
  VUnicodeString certificate;
  key.ReadString(L"FTPS Certificate Path", certificate);
  const auto takeOlderList = [&](ProfileFtpsListenAddresses& item, const wchar_t* olderName) {
    VStringArray addresses = defaults::AnyAddress();
    key.ReadMultiString(olderName, addresses);
    FtpsListenAddressArray list(addresses);
    // The older form had a single certificate, so each entry gets the same path.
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

// Checks the options together, and sets what follows from them. Called again after each
// sub-configuration.
bool KovelConfig::Complete(IReportMessageParams& error) {
  // The only step here that can refuse the configuration; the others warn or fill in.
  if (!CheckHomeOrRoots(error)) return false;
  WarnOfMistakes();
  FillInFromOlderOptions();
  CompleteAddresses();
  SetTriggers();
  return true;
}

bool KovelConfig::IsGiven(const VProfileData& item) {
  return !item.MustBeWritten();  // which is true until the item is read
}

// A newer option that was given always wins; the older one counts only in its absence.
void KovelConfig::FillInFromOlderOptions() {
  if (!IsGiven(ListenAddresses)) ListenAddresses.SetValue(ListenV4Addresses);
  if (!IsGiven(HostKeyFilenames) && !HostKeyFilename->IsEmpty()) {
    HostKeyFilenames.SetValue({HostKeyFilename->c_str()});
  }
  // An empty table would refuse every client.
  if (!IsGiven(ConnectionFilterTableV2) && !ConnectionFilterTable->IsEmpty()) {
    ConnectionFilterTableV2.SetValue(ConnectionFilterTable);
  }
  // Unlike the connection filter above, an older table that was given is taken over even when it
  // is empty.
  if (!IsGiven(PortForwardFilterTableV2) && IsGiven(PortForwardFilterTable)) {
    PortForwardFilterTableV2.SetValue(PortForwardFilterTable);
  }
  // One timeout became two, and each is filled in by itself. With IdleTimeout at 600 and
  // SSH2IdleTimeout at 60, SSH keeps 60 and FTPS gets 600.
  if (IsGiven(IdleTimeout)) {
    if (!IsGiven(SSH2IdleTimeout)) SSH2IdleTimeout.SetValue(IdleTimeout);
    if (!IsGiven(FTPSIdleTimeout)) FTPSIdleTimeout.SetValue(IdleTimeout);
  }
  // These were the defaults before there was zlib@openssh.com.
  if (Compressions == L"zlib,none" || Compressions == L"none,zlib") {
    Compressions.SetValue(defaults::Compressions());
  }
}

// Leaves the text alone if it isn't an address or already names a port. A second pass over the
// same list therefore changes nothing, which Complete relies on.
static void AddPort(VUnicodeString& text, uint16_t port) {
  const AddressPointer address = ParseInternetAddress(text.c_str());
  if (!address || address->GetPort() != 0) return;
  address->SetPort(port);
  text = address->ToString(true);
}

template <class Item>
static void AddPorts(Item& item, uint16_t port) {
  // Works on a copy and sets it back as a whole, because the option's value is changed through
  // SetValue.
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
  // The list carries the flag itself, so it is copied in from its own option each time.
  redirected.redirectToHttps = RedirectHTTPListenAddressesToHTTPS;
  HTTPListenAddresses.SetValue(std::move(redirected));

  // An empty list counts as none. The choice is then between this machine alone and all IPv4
  // addresses.
  if (!IsGiven(X11ListenAddresses) || X11ListenAddresses->IsEmpty()) {
    X11ListenAddresses.SetValue({X11UseLocalhost ? L"127.0.0.1" : L"0.0.0.0"});
  }
}

// Pairs each event with the option that holds its command, as pointers to members, so one static
// table serves every configuration object. SetTriggers walks through it.
std::span<const KovelConfig::CommandOption> KovelConfig::GetCommandOptions() {
  using K = KovelConfig;
  static constexpr CommandOption kOptions[] = {
      {TriggerEvent::Login, &K::LoginCommand},
      {TriggerEvent::Logout, &K::LogoutCommand},
      {TriggerEvent::AuthenticationFailedMax, &K::FailedAuthCommand},
      {TriggerEvent::NoVirtualRoots, &K::NoVirtualDirectoriesCommand},
      {TriggerEvent::Upload, &K::UploadCommand},
      {TriggerEvent::UploadFailed, &K::UploadFailedCommand},
      {TriggerEvent::Download, &K::DownloadCommand},
      {TriggerEvent::DownloadFailed, &K::DownloadFailedCommand},
      {TriggerEvent::FileRename, &K::FileRenameCommand},
      {TriggerEvent::FileDelete, &K::FileDeleteCommand},
      {TriggerEvent::FolderCreate, &K::FolderCreateCommand},
      {TriggerEvent::FolderRename, &K::FolderRenameCommand},
      {TriggerEvent::FolderDelete, &K::FolderDeleteCommand},
  };
  return kOptions;
}

void KovelConfig::SetTriggers() {
  for (const auto& [event, command] : GetCommandOptions()) {
    triggers_.SetCommand(event, this->*command);
  }
  // The SFTP commands are the fallback for uploads and downloads. This has to follow the loop,
  // which would otherwise overwrite them with the commands that weren't given.
  if (!IsGiven(UploadCommand)) triggers_.SetCommand(TriggerEvent::Upload, SFTPUploadCommand);
  if (!IsGiven(DownloadCommand)) triggers_.SetCommand(TriggerEvent::Download, SFTPDownloadCommand);
}

// Null when the database is disabled. The object belongs to this configuration, so the pointer
// must not outlive it.
const ::UserDatabaseFile* KovelConfig::GetEnabledDatabase() const {
  const auto& database = UserDatabaseFile.GetUserDatabase();
  return database.IsEnabled() ? &database : nullptr;
}

bool KovelConfig::ResolveAccessLists(AccessControlList::Warnings warnings,
                                     IReportMessageParams& error) {
  const auto* const accounts = GetEnabledDatabase();
  VReportMessageParams outcome;
  // Cleared first, because the result is read from the message number at the end.
  error.Reset(0);
  const auto resolve = [&](auto& item) {
    // Goes on after a failure, so that the other lists are resolved too; if several fail, the
    // error of the last one remains.
    if (!item.ResolveEntries(accounts, warnings, outcome)) error.CopyFrom(&outcome);
  };
  resolve(SFTPVirtualDirectories);
  resolve(AccessControl);
  resolve(SFTPCommandControl);
  if (applied_.empty()) resolve(SubconfigurationUserMap);  // only the daemon's own map counts
  return error.GetMessageId() == 0;
}

// Goes round the range: with 50000 to 50002, the port after 50002 is 50000 again. At 65535 the
// 16-bit counter wraps to 0, which is below any minimum above 0 and so leads back to the start as
// well. The same test catches a counter left outside by a changed range.
uint16_t KovelConfig::NextPassivePort() const {
  ++lastPassivePort_;
  if (lastPassivePort_ < FTPSPassivePortRangeMinimum ||
      lastPassivePort_ > FTPSPassivePortRangeMaximum) {
    lastPassivePort_ = FTPSPassivePortRangeMinimum;
  }
  return lastPassivePort_;
}

void KovelConfig::EnablePublicKeyAlgorithms() {
  // In spite of its name, this is about the keys of users.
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
