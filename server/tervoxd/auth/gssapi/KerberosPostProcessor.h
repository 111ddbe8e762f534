#pragma once

#include "server/interfaces/SessionLog.h"
#include "server/tervoxd/auth/gssapi/PostProcessors.h"

// Lets a principal in when Kerberos allows him the account, by his name or by its .k5login. A
// ticket that he delegated goes into a cache which KRB5CCNAME names and the session keeps until it
// ends.
class KerberosPostProcessor final : public IPostProcessor {
 public:
  explicit KerberosPostProcessor(IClientSession& session) : session_(session) {}

  bool Process(IUser& user, VGssapiUserContext& context) override;

 private:
  template <class... Texts>
  void Log(uint32_t id, const Texts&... texts) const {
    LogForSession(session_, topic::kAuthentication, id, texts...);
  }

  IClientSession& session_;
};

// Loads the libraries and registers the processor, or logs what is missing.
void SetupKerberos();
