/*
 * Answers questions about a session's client and user, using the getters that each kind of session
 * implements.
 */
#include "server/interfaces/IClientSession.h"

#include "server/interfaces/RunAs.h"

VString IClientSession::GetClientAddressText() const {
  const AddressPointer address = GetClientAddress();
  return address ? address->ToNarrowString(/*withPort=*/false) : VString();
}

// Needs a user, as the pointer isn't tested. A sub-configuration can take rights away but can't
// add any that the daemon's list denies.
bool IClientSession::HasRight(uint32_t rights) const {
  const UserPointer user = GetUser();
  return user->CheckAccess(GetServerConfig()->AccessControl, rights) &&
         user->CheckAccess(GetConfig()->AccessControl, rights);
}

// Returns at once when the umask is known, so calling it before each new file costs little.
void IClientSession::SettleUmask() const {
  const UserPointer user = GetUser();
  // The daemon's own umask holds unless the process works as the user.
  if (GetImpersonatedUser() != user.Get() || user->GetUmask()) return;
  RunAsSelf([&] { user->SettleUmask(*this, {}); });
}

bool IClientSession::MayUseSftpCommand(uint32_t command) const {
  const UserPointer user = GetUser();
  return user->CheckAccess(GetServerConfig()->SFTPCommandControl, command) &&
         user->CheckAccess(GetConfig()->SFTPCommandControl, command);
}
