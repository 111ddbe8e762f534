#include "server/tervoxd/auth/gssapi/TicketCache.h"

#include <unistd.h>

#include <system_error>

#include "Library/VUtils/gssapi/GssapiFunctions.h"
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
  const int file = mkstemp(path_.data());  // which only its owner can read
  hasFile_ = file != -1;
  if (!hasFile_) {
    const VReportMessageParams cause(static_cast<uint32_t>(errno));
    return MakeMessage(msg::TicketFileNotCreated)
        .With(GetName())
        .With(cause.GetSingleLineTextTrimmed());
  }
  close(file);
  return VReportMessageParams();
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

VReportMessageParams TicketCache::Destroy() {
  const krb5::Functions& library = krb5::GetFunctions();
  krb5::Cache* cache = nullptr;
  const char* function = "krb5_cc_resolve";
  krb5::Error error = library.cc_resolve(kerberos_.get(), GetName().c_str(), &cache);
  if (error == 0) {
    function = "krb5_cc_destroy";
    error = library.cc_destroy(kerberos_.get(), cache);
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
