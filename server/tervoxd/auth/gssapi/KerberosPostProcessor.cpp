#include "server/tervoxd/auth/gssapi/KerberosPostProcessor.h"

#include "Library/VUtils/log/Report.h"
#include "server/tervoxd/auth/gssapi/GssapiLoginMessages.h"
#include "server/tervoxd/auth/gssapi/TicketCache.h"

void SetupKerberos() {
  const VReportMessageParams status = krb5::LoadLibraries();
  if (status != 0) {
    Report(topic::kAuthentication, msg::KerberosUnavailable, status.GetSingleLineTextTrimmed());
    return;
  }
  RegisterPostProcessor(krb5::kMechanism, [](IClientSession& session) -> PostProcessorPointer {
    return std::make_unique<KerberosPostProcessor>(session);
  });
  const krb5::Functions& library = krb5::GetFunctions();
  if (!library.error_message) Report(topic::kAuthentication, msg::KerberosTextsUnavailable);
  if (!library.CanStoreTickets()) Report(topic::kAuthentication, msg::TicketCachesUnavailable);
}

static bool MayUseAccount(krb5::Context* kerberos, krb5::Principal* principal, IUser& user) {
  // Kerberos knows Unix accounts only. For an internal user it would use the account of the same
  // name, and that account's .k5login.
  return !user.IsInternalUser() &&
         krb5::GetFunctions().kuserok(kerberos, principal, VString(user.GetUserName()).c_str());
}

bool KerberosPostProcessor::Process(IUser& user, VGssapiUserContext& context) {
  const krb5::Functions& library = krb5::GetFunctions();
  krb5::Error error;
  const std::shared_ptr<krb5::Context> kerberos = krb5::CreateContext(error);
  if (!kerberos) {
    Log(msg::KerberosNotInitialized, std::to_string(error));
    return false;
  }
  const VString name = context.GetPeerName();
  krb5::Principal* principal = nullptr;
  error = library.parse_name(kerberos.get(), name.c_str(), &principal);
  if (error != 0) {
    Log(msg::PrincipalNotParsed, krb5::GetErrorText(error));
    return false;
  }

  const bool isAuthorized = MayUseAccount(kerberos.get(), principal, user);
  if (isAuthorized && library.CanStoreTickets()) {
    const auto cache = MakeObject<TicketCache>(session_, user, kerberos);
    if (cache->Store(principal, context.GetDelegatedCredential())) {
      user.SetEnvironmentValue("KRB5CCNAME", cache->GetName());
      session_.KeepObject(cache.Get());
    }
  }
  library.free_principal(kerberos.get(), principal);
  Log(isAuthorized ? msg::PrincipalAuthorized : msg::PrincipalNotAuthorized, name,
      user.GetUserName());
  return isAuthorized;
}
