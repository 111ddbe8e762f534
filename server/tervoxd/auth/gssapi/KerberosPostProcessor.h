#pragma once

#include "server/interfaces/SessionLog.h"
#include "server/tervoxd/auth/gssapi/PostProcessors.h"

// Lets a principal log in if Kerberos allows it the account, by its name or by the account's
// .k5login. A delegated ticket is stored in a file, which KRB5CCNAME names and which is deleted
// when the session ends.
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
