#include "server/tervoxd/auth/gssapi/KerberosLogin.h"

#include "server/interfaces/SessionLog.h"
#include "server/tervoxd/auth/gssapi/GssapiLoginMessages.h"
#include "server/tervoxd/auth/gssapi/TicketCache.h"

static bool isKerberosLoaded = false;

void SetupKerberos() {
  const VReportMessageParams status = krb5::LoadLibraries();
  if (status != 0) {
    Report(topic::kAuthentication, msg::KerberosUnavailable, status.GetSingleLineTextTrimmed());
    return;
  }
  isKerberosLoaded = true;
  const krb5::Functions& library = krb5::GetFunctions();
  if (!library.error_message) Report(topic::kAuthentication, msg::KerberosTextsUnavailable);
  if (!library.CanStoreTickets()) Report(topic::kAuthentication, msg::TicketCachesUnavailable);
}

bool IsUsableKerberos(const VString& mechanism) {
  return isKerberosLoaded && mechanism == krb5::kMechanism;
}

static bool MayUseAccount(krb5::Context* kerberos, krb5::Principal* principal, IUser& user) {
  // Kerberos knows Unix accounts only. For an internal user it would use the account of the same
  // name, and that account's .k5login.
  return !user.IsInternalUser() &&
         krb5::GetFunctions().kuserok(kerberos, principal, VString(user.GetUserName()).c_str());
}

bool AuthorizeWithKerberos(IClientSession& session, IUser& user, VGssapiUserContext& context) {
  const auto log = [&session](uint32_t id, const auto&... texts) {
    LogForSession(session, topic::kAuthentication, id, texts...);
  };
  const krb5::Functions& library = krb5::GetFunctions();
  krb5::Error error;
  const std::shared_ptr<krb5::Context> kerberos = krb5::CreateContext(error);
  if (!kerberos) {
    log(msg::KerberosNotInitialized, std::to_string(error));
    return false;
  }
  const VString name = context.GetPeerName();
  krb5::Principal* principal = nullptr;
  error = library.parse_name(kerberos.get(), name.c_str(), &principal);
  if (error != 0) {
    log(msg::PrincipalNotParsed, krb5::GetErrorText(error));
    return false;
  }

  const bool isAuthorized = MayUseAccount(kerberos.get(), principal, user);
  if (isAuthorized && library.CanStoreTickets()) {
    const auto cache = MakeObject<TicketCache>(session, user, kerberos);
    if (cache->Store(principal, context.GetDelegatedCredential())) {
      user.SetEnvironmentValue("KRB5CCNAME", cache->GetName());
      session.KeepObject(cache.Get());
    }
  }
  library.free_principal(kerberos.get(), principal);
  log(isAuthorized ? msg::PrincipalAuthorized : msg::PrincipalNotAuthorized, name,
      user.GetUserName());
  return isAuthorized;
}
