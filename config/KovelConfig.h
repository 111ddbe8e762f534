#pragma once

#include <memory>
#include <set>
#include <vector>

#include "Library/VUtils/log/VLogEvent.h"
#include "config/ConfigDefaults.h"
#include "config/filters/DenyUsersFilterList.h"
#include "config/items/ProfileAccessControl.h"
#include "config/items/ProfileFilterList.h"
#include "config/items/ProfileListenAddresses.h"
#include "config/items/ProfileSubconfigLocations.h"
#include "config/items/ProfileSubconfigUserGroups.h"
#include "config/items/ProfileUserDatabase.h"
#include "config/items/ProfileVirtualRoots.h"
#include "config/profile/ProfileCredential.h"
#include "config/profile/ProfileEncodedCharacterList.h"
#include "config/profile/ProfileExtensionList.h"
#include "config/profile/ProfileFilename.h"
#include "config/profile/ProfileWords.h"
#include "config/profile/VProfile.h"
#include "config/profile/VProfileStruct.h"
#include "config/profile/VProfileTlsVersions.h"
#include "config/triggers/TriggerGroupMap.h"

// The configuration of all daemons. tervoxd_config.sample explains the options, and each of them is
// a member:
//
//   if (config->KeepAlive) ...
//
// A MaximumAuthenticationRetries of 0 sets no limit, and a time-out of 0 is off. Only an
// HTTPSHardExpireTimeout of 0 means «at once».
//
// A daemon loads a configuration when it starts, and a new one for each reload. If a
// sub-configuration applies to a session, the session lays it over a copy.
class KovelConfig : public VProfileStruct<KovelConfig> {
 public:
  // Defined in KovelConfig.cpp: there are so many options that each file with these functions takes
  // seconds to compile.
  KovelConfig();
  KovelConfig(const KovelConfig&);  // shares only the list of denied users
  ~KovelConfig();

  // Reads the settings store if the program runs with one, else the file. False with the reason
  // in `error`: then the configuration must not be used. Warnings are logged.
  bool Load(const wchar_t* path, IReportMessageParams& error);

  // The paths of all files that SubconfigurationNetworkMap and SubconfigurationUserMap name.
  std::set<VUnicodeString> GetSubconfigurations() const;
  // Lays a sub-configuration over these values; the user database stays as it is. The access lists
  // of the file have no effect before ResolveAccessLists. After a failure the object is partly
  // changed and must be discarded.
  bool ApplySubconfiguration(const ConfigText& file, IReportMessageParams& error);
  // The paths of the sub-configurations that were laid over these values, in that order.
  const std::vector<VUnicodeString>& GetAppliedSubconfigurations() const { return applied_; }
  // Tries each sub-configuration, and logs what is wrong with it. 0, or the message of one that
  // fails. The slow checks are the two functions below.
  uint32_t TestSubconfigurations(bool withSlowChecks) const;

  // Only called to test the configuration, as they may wait for file servers and directory
  // services.
  void WarnOfMissingPaths() const;   // which sessions need
  void WarnOfUselessLimits() const;  // users' entries that an entry for their group makes useless

  // See AccessControlList::ResolveEntries.
  bool ResolveAccessLists(AccessControlList::Warnings warnings, IReportMessageParams& error);

  // The enabled triggers of the event.
  TriggerGroup GetTriggers(TriggerEvent event) const { return triggers_.GetEnabled(event); }

  // Reads the list of denied users. It becomes empty if the path is empty or the file is missing,
  // and stays as it is if the file can't be read.
  void ReloadDenyUsersList(const wchar_t* path) { denyUsers_->Load(path); }
  void TakeOverDenyUsersList(const KovelConfig& previous) { denyUsers_ = previous.denyUsers_; }
  bool IsUserAllowedByDenyUsers(const wchar_t* name) const {
    return denyUsers_->IsUserAllowed(name);
  }
  VStringArray GetDeniedNamesWithDomain() const { return denyUsers_->GetNamesWithDomain(); }

  // Cycles through the port range for passive FTPS connections.
  uint16_t NextPassivePort() const;

  // Tells the SSH library which types of public keys users may log in with.
  static void EnablePublicKeyAlgorithms();

  // For generated host keys.
  static constexpr const char* kHostKeyAlgorithm = "ssh-rsa";
  static constexpr int kHostKeyBits = 3072;

  // The fingerprints of "Host Key Filenames" as the server last read them.
  VStringArray HostKeyFingerprints;

  using Flag = VProfile<bool>;
  template <class T>
  using Number = VProfile<T>;
  using Seconds = ProfileTimeDuration;
  using Text = VProfile2<VUnicodeString, VProfileSz>;    // with its quotes
  using Name = VProfile2<VUnicodeString, VProfileName>;  // without quotes around it
  using Algorithms = VProfile2<VUnicodeString, VProfileJoinedList>;
  using List = VProfile2<VStringArray, VProfileMultiSz>;

  // Where the SSH daemon listens.
  Number<uint16_t> Port{L"Port", 22};
  List ListenAddresses{L"Listen Addresses", defaults::AnyAddress()};
  List ListenV4Addresses{L"Listen V4 Addresses", defaults::AnyAddress()};
  Flag KeepAlive{L"Keep Alive", true};
  Name PidFilename{L"Pid Filename", L"/var/run/tervoxd.pid"};

  // Host keys.
  ProfileFilenameArray HostKeyFilenames{L"Host Key Filenames", {L"/usr/local/etc/tervoxd_hostkey"}};
  Name HostKeyFilename{L"Host Key Filename", L"/usr/local/etc/tervoxd_hostkey"};
  Flag AutoGenerateHostKey{L"Auto Generate Host Key", true};
  Algorithms HostKeyAlgorithms{L"Host Key Algorithms"};

  // What clients are told.
  Flag RevealVersionInfo{L"Reveal Version Info", true};
  Name IdentProduct{L"Ident Product"};
  Name IdentVersion{L"Ident Version"};
  Name IdentComment{L"Ident Comment"};
  Flag EnableAuthenticationBanner{L"Enable Authentication Banner", true};
  ProfileFilename AuthenticationBannerPath{L"Authentication Banner Path"};
  ProfileFilename MOTDPath{L"MOTD Path"};
  Flag SendDisconnectErrorsToClient{L"Send Disconnect Errors To Client", false};

  // Who may connect.
  ProfileFilterList ConnectionFilterTableV2{L"Connection Filter Table V2",
                                            ConnectionFilterList::GetDefaultEntries(), false};
  ProfileFilterList ConnectionFilterTable{L"Connection Filter Table", {}, false};
  Flag DenyHostAfterFailure{L"Deny Host After Failure", false};
  Number<uint32_t> DenyHostAfterFailureCount{L"Deny Host After Failure Count", 50};
  Number<uint32_t> DenyHostAfterFailureTime{L"Deny Host After Failure Time", 300, {0, L"seconds"}};
  Flag DenyHostsTemporarily{L"Deny Hosts Temporarily", false};
  Number<uint32_t> DenyHostUnbanTime{L"Deny Host Unban Time", 240, {0, L"minutes"}};
  ProfileFilename DenyHostsFile{L"Deny Hosts File"};
  ProfileDenyHostsWhiteList DenyHostsWhiteList{L"Deny Hosts White List"};
  Flag EnableDenyUsers{L"Enable Deny Users", false};
  ProfileFilename DenyUsersFile{L"Deny Users File"};

  // Limits and time-outs.
  Number<uint32_t> MaximumTotalConnections{L"Maximum Total Connections", 0};
  Number<uint32_t> MaximumConnectionsPerUser{L"Maximum Connections Per User", 0};
  Number<int32_t> ConnectionLimit{L"Connection Limit", -1};
  Number<uint32_t> BandwidthLimit{L"Bandwidth Limit", 0, {0, L"KiB a second"}};
  Seconds AuthenticationTimeout{L"Authentication Timeout", 600};
  Seconds IdleTimeout{L"Idle Timeout", 0};
  Seconds SSH2IdleTimeout{L"SSH2 Idle Timeout", 0};
  Seconds FTPSIdleTimeout{L"FTPS Idle Timeout", 0};
  Seconds HTTPSIdleTimeout{L"HTTPS Idle Timeout", 600};
  Seconds IdleNOOPTimeout{L"Idle NOOP Timeout", 0};

  // Logging in.
  List AuthenticationsAllowed{L"Authentications Allowed",
                              {L"password", L"publickey", L"gssapi-with-mic", L"gssapi-keyex"}};
  List AuthenticationsRequired{L"Authentications Required"};
  Number<int32_t> MaximumAuthenticationRetries{L"Maximum Authentication Retries", 5};
  Number<int32_t> MaximumPasswordOnlyAttempts{L"Maximum Password Only Attempts", 3};
  Flag DisallowBlankPasswords{L"Disallow Blank Passwords", true};
  Flag EncodeAuthDataAsUTF8{L"Encode Auth Data As UTF8", true};
  Flag DenyRoot{L"Deny Root", false};
  Flag EnableDeprecatedGssapi{L"Enable Deprecated Gssapi", false};
  Name ServerPrincipleName{L"Server Principle Name", L"host@$(HOST)"};
  Flag EnableBSMAuditLogging{L"Enable BSM Audit Logging", true};

  // Public keys of users.
  ProfilePathname PublicKeyFolder{L"Public Key Folder", L"$HOME/.tervox/publickey"};
  ProfilePathname CommonPublicKeyFolder{L"Common Public Key Folder"};
  VProfile<::PublickeyPathPermissionChecking> PublickeyPathPermissionChecking{
      L"Publickey Path Permission Checking", ::PublickeyPathPermissionChecking::Strict};
  Flag AllowAutomaticPublicKeySaving{L"Allow Automatic Public Key Saving", false};
  Algorithms PublicKeyAlgorithms{L"Public Key Algorithms", defaults::PublicKeyAlgorithms()};
  Flag AllowSHA1AlgorithmsForRSAKeys{L"Allow SHA-1 Algorithms For RSA Keys", true};
  Number<uint32_t> PublicKeyTypeRSAMinimumBitSize{
      L"Public Key Type RSA Minimum Bit Size", 1024, {0, L"bits"}};
  Flag RejectRSAPublicKeysWithExponent3{L"Reject RSA Public Keys With Exponent 3", true};

  // Internal users.
  Flag EnableUserDatabase{L"Enable User Database", false};
  ProfileUserDatabase UserDatabaseFile{L"User Database File", L"/usr/local/etc/tervoxd_userdb"};
  ProfileCredential UserDatabaseLocalUserName{L"User Database Local User Name"};
  Name UserDatabaseHomeDirectory{L"User Database Home Directory"};

  // Rights.
  ProfileAccessControl AccessControl{L"Access Control"};
  ProfileSftpCommandControl SFTPCommandControl{L"SFTP Command Control"};
  ProfileSubconfigLocations SubconfigurationNetworkMap{L"Subconfiguration Network Map"};
  ProfileSubconfigUserGroups SubconfigurationUserMap{L"Subconfiguration User Map"};

  // Encryption of SSH.
  Algorithms KeyExchangeMethods{L"Key Exchange Methods", defaults::KeyExchangeMethods()};
  Algorithms Ciphers{L"Ciphers", defaults::Ciphers()};
  Algorithms MACs{L"MACs", defaults::MACs()};
  Algorithms Compressions{L"Compressions", defaults::Compressions()};
  Number<int32_t> CompressionLevel{L"Compression Level", 5};
  Seconds KeyReExchangeTimeout{L"Key Re-Exchange Timeout", 3600};
  Number<uint32_t> KeyReExchangeMB{L"Key Re-Exchange MB", 1024, {0, L"MiB"}};
  Flag EnableKeyReExchangeCompatibility{L"Enable Key Re-Exchange Compatibility", true};

  // Shells and commands.
  Name UserShell{L"User Shell"};
  List SubsystemList{L"Subsystem List"};
  List EnvironmentVariableFilter{L"Environment Variable Filter", {L"MVX_*"}};
  Number<uint32_t> DefaultUmask{L"Default Umask", 077, {8}};
  Flag EnableUmaskDiscovery{L"Enable Umask Discovery", true};
  Flag ResolveHostnamesForUtmp{L"Resolve Hostnames For Utmp", false};

  // X11 forwarding.
  Flag X11AllowForwarding{L"X11 Allow Forwarding", false};
  Flag X11UseLocalhost{L"X11 Use Localhost", true};
  List X11ListenAddresses{L"X11 Listen Addresses"};
  Number<int32_t> X11DisplayOffset{L"X11 Display Offset", 10};
  Name XAuthLocation{L"XAuth Location", L"/usr/bin/xauth"};

  // Port forwarding.
  ProfileFilterList PortForwardFilterTableV2{L"Port Forward Filter Table V2",
                                             ConnectionFilterList::GetDefaultEntries(), true};
  ProfileFilterList PortForwardFilterTable{L"Port Forward Filter Table", {}, true};
  Number<uint32_t> PortForwardReceiveWindow{L"Port Forward Receive Window", 0, {0, L"bytes"}};
  Number<uint32_t> PortForwardMaxPacket{L"Port Forward Max Packet", 0, {0, L"bytes"}};
  Number<uint32_t> PortForwardBufferCount{L"Port Forward Buffer Count", 0};
  Number<uint32_t> PortForwardBufferSize{L"Port Forward Buffer Size", 0, {0, L"bytes"}};

  // Files.
  ProfileVirtualRoots SFTPVirtualDirectories{L"SFTP Virtual Directories"};
  Name HostKeyDatabaseLocation{L"Host Key Database Location", L"/usr/local/etc/known_hosts/"};
  Flag AutoCreateUserVirtualRootPath{L"Auto Create User Virtual Root Path", false};
  Flag RestrictSFTPToHome{L"Restrict SFTP To Home", false};
  List ChrootUsers{L"Chroot Users"};
  List ChrootGroups{L"Chroot Groups"};
  ProfileEncodedCharacterList InvalidFilepathCharacters{L"Invalid Filepath Characters"};
  ProfileExtensionList FileExtensionsDenied{L"File Extensions Denied"};
  ProfileExtensionList FileExtensionsAllowed{L"File Extensions Allowed"};
  Flag RemoveDuplicatePathSeparators{L"Remove Duplicate Path Separators", true};
  Flag UseRenameSystemCall{L"Use Rename System Call", false};

  // SFTP.
  Number<uint32_t> ForceSftpVersion{L"Force Sftp Version", 0};
  Number<int32_t> EnableSharingForSFTPOpen{L"Enable Sharing For SFTP Open", 2};
  Flag UseServerTimestampforSFTPUploads{L"Use Server Timestamp for SFTP Uploads", false};
  Flag SFTPIgnoreCreatePermissions{L"SFTP Ignore Create Permissions", false};
  Algorithms SftpHashAlgorithms{L"Sftp Hash Algorithms", defaults::SftpHashAlgorithms()};
  Number<uint32_t> SFTPSendQueueByteLimit{L"SFTP Send Queue Byte Limit", 33554432, {0, L"bytes"}};

  // Triggers.
  Text LoginCommand{L"Login Command"};
  Text LogoutCommand{L"Logout Command"};
  Text FailedAuthCommand{L"Failed Auth Command"};
  Text NoVirtualDirectoriesCommand{L"No Virtual Directories Command"};
  Text UploadCommand{L"Upload Command"};
  Text UploadFailedCommand{L"Upload Failed Command"};
  Text DownloadCommand{L"Download Command"};
  Text DownloadFailedCommand{L"Download Failed Command"};
  Text FileRenameCommand{L"File Rename Command"};
  Text FileDeleteCommand{L"File Delete Command"};
  Text FolderCreateCommand{L"Folder Create Command"};
  Text FolderRenameCommand{L"Folder Rename Command"};
  Text FolderDeleteCommand{L"Folder Delete Command"};
  Text SFTPUploadCommand{L"SFTP Upload Command"};
  Text SFTPDownloadCommand{L"SFTP Download Command"};
  Flag FireFileTriggersOnError{L"Fire File Triggers On Error", true};
  Flag UseShortUsernameForTriggers{L"Use Short Username For Triggers", false};
  Flag ConcurrentTriggerActionLimitEnabled{L"Concurrent Trigger Action Limit Enabled", false};
  Number<uint32_t> ConcurrentTriggerActionLimit{L"Concurrent Trigger Action Limit",
                                                defaults::ConcurrentTriggerActions()};

  // Logs.
  ProfilePathname LogFolder{L"Log Folder"};
  Number<uint32_t> LogFilesMaintained{L"Log Files Maintained", 90, {0, L"days"}};
  Flag UseW3CLogging{L"Use W3C Logging", true};
  Flag LogTopicError{L"Log Topic Error", true};
  Flag LogTopicWarning{L"Log Topic Warning", true};
  Flag LogTopicInfo{L"Log Topic Info", true};
  Flag LogTopicConnection{L"Log Topic Connection", true};
  Flag LogTopicAuthentication{L"Log Topic Authentication", true};
  Flag LogTopicSFTP{L"Log Topic SFTP", true};
  Flag LogTopicForward{L"Log Topic Forward", true};
  Flag LogTopicFTPS{L"Log Topic FTPS", true};
  Flag LogTopicHTTPS{L"Log Topic HTTPS", true};
  Flag LogTopicDebug{L"Log Topic Debug", false};
  Number<int32_t> LogTopicDebugLevel{L"Log Topic Debug Level", 5};
  VProfile<Syslog> SyslogFacility{L"Syslog Facility", Syslog::Daemon};
  Name SyslogServer{L"Syslog Server"};
  VProfile<::SyslogSetting> SyslogSetting{L"Syslog Setting", ::SyslogSetting::Udp};

  // FTPS and HTTPS.
  VProfileTlsVersions EnabledTLSVersions;

  // FTPS.
  ProfileFtpsListenAddresses FTPSExplicitListenAddressesV2{
      L"FTPS Explicit Listen Addresses V2", FtpsListenAddressArray(defaults::AnyAddress())};
  ProfileFtpsListenAddresses FTPSImplicitListenAddressesV2{
      L"FTPS Implicit Listen Addresses V2", FtpsListenAddressArray(defaults::AnyAddress())};
  Flag FTPSEnablePassivePortRange{L"FTPS Enable Passive Port Range", false};
  Number<uint16_t> FTPSPassivePortRangeMinimum{L"FTPS Passive Port Range Minimum",
                                               defaults::kFirstPassivePort};
  Number<uint16_t> FTPSPassivePortRangeMaximum{L"FTPS Passive Port Range Maximum",
                                               defaults::kLastPassivePort};
  Flag FTPSUseAlternatePASVAddress{L"FTPS Use Alternate PASV Address", false};
  Name FTPSAlternatePASVAddress{L"FTPS Alternate PASV Address"};
  Name FTPSIdentVersion{L"FTPS Ident Version"};
  Name FTPSSYSTResponse{L"FTPS SYST Response"};
  Name FTPSPidFilename{L"FTPS Pid Filename", L"/var/run/tervox-ftpsd.pid"};

  // HTTPS.
  ProfileHttpsListenAddresses HTTPSListenAddresses{L"HTTPS Listen Addresses",
                                                   HttpsListenAddressArray(defaults::AnyAddress())};
  ProfileHttpListenAddresses HTTPListenAddresses{L"HTTP Listen Addresses",
                                                 HttpListenAddressArray(defaults::AnyAddress())};
  Flag RedirectHTTPListenAddressesToHTTPS{L"Redirect HTTP Listen Addresses To HTTPS", true};
  Name HTTPSRedirectHostname{L"HTTPS Redirect Hostname"};
  Name HTTPSRealmName{L"HTTPS Realm Name", L"Tervox"};
  Flag HTTPSUseSingleSignOn{L"HTTPS Use Single Sign On", false};
  Number<uint32_t> HTTPSHardExpireTimeout{L"HTTPS Hard Expire Timeout", 10080, {0, L"minutes"}};
  Flag HTTPSEnablePUT{L"HTTPS Enable PUT", false};
  Flag HTTPSEnableDELETE{L"HTTPS Enable DELETE", false};
  Flag HTTPSEnableHEAD{L"HTTPS Enable HEAD", true};
  Flag HTTPSEnableOPTIONS{L"HTTPS Enable OPTIONS", true};
  Number<uint32_t> HTTPChunkSizeThreshold{L"HTTP Chunk Size Threshold", 4096, {0, L"bytes"}};
  Name HTTPSPidFilename{L"HTTPS Pid Filename", L"/var/run/tervox-httpsd.pid"};

  // Channels and buffers of SSH.
  Number<uint32_t> SSH2ChannelLimit{L"SSH2 Channel Limit", 0};
  Number<uint32_t> SessionChannelWindowSize{
      L"Session Channel Window Size", 1073741824, {0, L"bytes"}};
  Number<uint32_t> SessionChannelMaximumPacket{
      L"Session Channel Maximum Packet", 262144, {0, L"bytes"}};
  Number<uint32_t> TransportWriteBufferSize{L"Transport Write Buffer Size", 0, {0, L"bytes"}};
  Number<uint32_t> TransportWriteBufferCount{L"Transport Write Buffer Count", 0};
  Number<uint32_t> TransportReceiveBufferSize{L"Transport Receive Buffer Size", 0, {0, L"bytes"}};
  Number<uint32_t> TransportReceiveBufferCount{L"Transport Receive Buffer Count", 0};

  // Only the settings store has these options. All but the last have no effect on this system.
  Flag EnableDomainControllerUser{L"Enable Domain Controller User", false};
  Flag LaunchRemoteExecUsingCommandShell{L"Launch Remote Exec Using Command Shell", false};
  Flag ForceTTYMode{L"Force TTY Mode", false};
  Flag DisableExtraNewlineInTTYMode{L"Disable Extra Newline in TTY Mode", false};
  Flag ForceScreenScrapeMode{L"Force Screen Scrape Mode", false};
  Flag UseUNIXFormatForSFTPFileListing{L"Use UNIX Format For SFTP File Listing", true};

  static std::span<const Option> GetOptions();
  // Whether a file gives the option. With a settings store, which holds every option, all
  // count as given.
  static bool IsGiven(const VProfileData& item);

  // The options that hold the command of a trigger.
  struct CommandOption {
    TriggerEvent event;
    Text KovelConfig::*option;
  };
  static std::span<const CommandOption> GetCommandOptions();

 private:
  // Callbacks that run after an option was read. They leave warnings in the report.
  using Check = bool(VProfileData& item, IParser* parser, IReportMessageParams& report);
  template <auto kItem, int64_t kMinimum, int64_t kMaximum>
  bool Clamp(VProfileData& item, IParser* parser, IReportMessageParams& report);
  template <auto kItem, int64_t kMinimum, int64_t kMaximum>
  bool ClampUnlessOff(VProfileData& item, IParser* parser, IReportMessageParams& report);
  template <auto kItem, int64_t kMinimum, int64_t kMaximum>
  bool ClampUnlessOffInFile(VProfileData& item, IParser* parser, IReportMessageParams& report);
  template <auto kItem, auto kTable>
  bool CheckAlgorithms(VProfileData& item, IParser* parser, IReportMessageParams& report);
  template <auto kItem>
  bool CheckEntries(VProfileData& item, IParser* parser, IReportMessageParams& report);
  template <auto kItem, bool (*kIsValid)(const VUnicodeString& entry)>
  bool KeepValidEntries(VProfileData& item, IParser* parser, IReportMessageParams& report);
  template <auto kItem>
  bool CheckFilter(VProfileData& item, IParser* parser, IReportMessageParams& report);
  // Further member functions of this type.
  Check CheckCompressionLevel, CheckChannelSizes, CheckTriggerLimit, CheckChrootUsers,
      CheckChrootGroups, CheckLocalUser, CheckKeyFolder, CheckHomeTemplate, CheckUmask, NotePlace,
      CheckSharing, CheckHostKeyAlgorithms, CheckMethods, CheckTlsVersions;

  bool LoadFromStore(VProfileKey& key, IReportMessageParams& error);
  bool Complete(IReportMessageParams& error);
  // False if there are both RestrictSFTPToHome and virtual directories. Asked only after the whole
  // file was read, as a sub-configuration may replace the one by the other.
  bool CheckHomeOrRoots(IReportMessageParams& error) const;
  void FillInFromOlderOptions();
  void CompleteAddresses();
  void SetTriggers();
  void WarnOfMistakes() const;
  void WarnOfSharedAccount() const;
  // Warns of options in a user's sub-configuration that have no effect, as they count only before
  // the log-in. `offered` are the log-in methods that clients are offered until then.
  void WarnOfLateOptions(const KovelConfig& forUser, const VStringArray& offered) const;
  const class UserDatabaseFile* GetEnabledDatabase() const;

  std::vector<VUnicodeString> applied_;
  TriggerGroupMap triggers_;
  std::shared_ptr<DenyUsersFilterList> denyUsers_ = std::make_shared<DenyUsersFilterList>();
  mutable uint16_t lastPassivePort_ = 0;
  ConfigPlace notedPlace_;  // of RestrictSFTPToHome or SFTPVirtualDirectories, the later one
};
