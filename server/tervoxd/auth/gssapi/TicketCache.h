#pragma once

#include "Library/VUtils/objects/VUnknown.h"
#include "server/interfaces/SessionLog.h"
#include "server/tervoxd/auth/gssapi/KerberosLibrary.h"

// The user's file in /tmp with the ticket that the client has delegated. It is deleted with this
// object. All operations run in the user's identity, as the user can replace the file by a link to
// any other.
class TicketCache final : public VUnknown<IUnknown> {
 public:
  TicketCache(IClientSession& session, const IUser& user, std::shared_ptr<krb5::Context> kerberos);
  ~TicketCache() override;

  // False if it fails, which is logged. `credential` is null when nothing was delegated.
  bool Store(krb5::Principal* principal, gss::Credential* credential);
  VString GetName() const { return VString("FILE:" + path_); }  // the value of KRB5CCNAME

 private:
  // Runs a step in the owner's identity. If the step returns a failure, the daemon logs it.
  bool RunAsOwner(const std::function<VReportMessageParams()>& step);
  VReportMessageParams CreateFile();
  VReportMessageParams Fill(krb5::Principal* principal, gss::Credential* credential);
  VReportMessageParams Destroy();

  VReportMessageParams MakeMessage(uint32_t id) const { return MakeSessionMessage(*session_, id); }
  VReportMessageParams DescribeFailedCopy(gss::Status major, gss::Status minor) const;

  const SessionPointer session_;
  // Not the session's own user object: that may become another user during the log-in.
  const UserPointer owner_;
  const std::shared_ptr<krb5::Context> kerberos_;
  std::string path_;
  bool hasFile_ = false;
};
