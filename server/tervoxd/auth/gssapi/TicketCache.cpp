#include "server/tervoxd/auth/gssapi/TicketCache.h"

#include <sys/resource.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <system_error>

#include "Library/VUtils/gssapi/GssapiFunctions.h"
#include "Library/VUtils/system/Retry.h"
#include "server/interfaces/RunAs.h"
#include "server/tervoxd/auth/gssapi/GssapiLoginMessages.h"
#include "server/users/VUserUnix.h"

TicketCache::TicketCache(IClientSession& session, const IUser& user,
                         std::shared_ptr<krb5::Context> kerberos)
    : session_(SessionPointer::Retain(&session)),
      owner_(CreateUser(session.GetSessionId())),
      kerberos_(std::move(kerberos)),
      path_("/tmp/krb5cc_" + std::to_string(user.GetUid()) + "_XXXXXX") {
  owner_->SetUserName(user.GetUserName(), /*checkDeniedUsers=*/false);
}

TicketCache::~TicketCache() {
  if (hasFile_) RunAsOwner([this] { return Destroy(); });
}

bool TicketCache::Store(krb5::Principal* principal, gss::Credential* credential) {
  if (!credential) {  // which MIT's gss_krb5_copy_ccache would dereference
    LogForSession(*session_, topic::kDebug, DescribeFailedCopy(gss::kNoCredentials, 0));
    return false;
  }
  return RunAsOwner([this] { return CreateFile(); }) &&
         RunAsOwner([&] { return Fill(principal, credential); });
}

bool TicketCache::RunAsOwner(const std::function<VReportMessageParams()>& step) {
  VReportMessageParams failure;
  try {
    const Impersonator asOwner(*owner_);
    failure = step();
  } catch (const std::system_error&) {  // the user object has logged the reason
    return false;
  }
  if (failure != 0) LogForSession(*session_, topic::kAuthentication, failure);
  return failure == 0;
}

VReportMessageParams TicketCache::CreateFile() {
  const int file = mkstemp(path_.data());
  hasFile_ = file != -1;
  const bool isPrivate = hasFile_ && Retry([&] { return fchmod(file, S_IRUSR | S_IWUSR); }) == 0;
  const auto error = static_cast<uint32_t>(errno);
  if (hasFile_) close(file);
  if (isPrivate) return VReportMessageParams();
  return MakeMessage(msg::TicketFileNotCreated)
      .With(GetName())
      .With(VReportMessageParams(error).GetSingleLineTextTrimmed());
}

VReportMessageParams TicketCache::Fill(krb5::Principal* principal, gss::Credential* credential) {
  const krb5::Functions& library = krb5::GetFunctions();
  VReportMessageParams failure;
  const auto check = [&](const char* function, krb5::Error error) {
    if (error != 0 && failure == 0) {
      failure = MakeMessage(msg::TicketCacheNotCreated);
      failure.With(owner_->GetUserName()).With(function).With(krb5::GetErrorText(error));
    }
    return error == 0;
  };
  krb5::Cache* cache = nullptr;
  if (!check("krb5_cc_resolve", library.cc_resolve(kerberos_.get(), GetName().c_str(), &cache))) {
    return failure;
  }
  if (check("krb5_cc_initialize", library.cc_initialize(kerberos_.get(), cache, principal))) {
    gss::Status minor = 0;
    const gss::Status major = library.copy_ccache(&minor, credential, cache);
    if (gss::IsError(major)) failure = DescribeFailedCopy(major, minor);
  }
  check("krb5_cc_close", library.cc_close(kerberos_.get(), cache));
  return failure;
}

// The library overwrites the file before it deletes it, and the user may have made the file very
// large. Beyond the limit the overwriting fails, and the file is just deleted.
static krb5::Error WipeAndUnlink(krb5::Context* kerberos, krb5::Cache* cache) {
  constexpr rlim_t kMostWiped = 1024 * 1024;
  rlimit own;
  getrlimit(RLIMIT_FSIZE, &own);
  const rlimit limit = {std::min(own.rlim_cur, kMostWiped), own.rlim_max};
  setrlimit(RLIMIT_FSIZE, &limit);
  const krb5::Error error = krb5::GetFunctions().cc_destroy(kerberos, cache);
  setrlimit(RLIMIT_FSIZE, &own);
  return error;
}

VReportMessageParams TicketCache::Destroy() {
  const krb5::Functions& library = krb5::GetFunctions();
  krb5::Cache* cache = nullptr;
  const char* function = "krb5_cc_resolve";
  krb5::Error error = library.cc_resolve(kerberos_.get(), GetName().c_str(), &cache);
  if (error == 0) {
    function = "krb5_cc_destroy";
    error = WipeAndUnlink(kerberos_.get(), cache);
  }
  if (error == 0) return VReportMessageParams();
  unlink(path_.c_str());
  return MakeMessage(msg::TicketCacheNotDestroyed).With(function).With(krb5::GetErrorText(error));
}

VReportMessageParams TicketCache::DescribeFailedCopy(gss::Status major, gss::Status minor) const {
  VString status = FormatGssapiStatus(major, minor, krb5::kMechanism);
  status.Replace('\n', ' ');
  return MakeMessage(msg::TicketNotCopied).With(GetName()).With(owner_->GetUserName()).With(status);
}
