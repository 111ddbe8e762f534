#pragma once

#include "Library/VUtils/gssapi/VGssapiUserContext.h"
#include "server/interfaces/IClientSession.h"

// GSSAPI proves the client's name, but not which accounts this name may use. Only the Kerberos
// library tells that, so no other mechanism can log in.

// Called while the daemon starts: loads the libraries, or logs what is missing.
void SetupKerberos();
bool IsUsableKerberos(const VString& mechanism);

// Whether the client of the complete context may log in as this user: by the account's name, or by
// its .k5login. A ticket that the client has delegated is stored in a file, which KRB5CCNAME names
// and which is deleted when the session ends.
bool AuthorizeWithKerberos(IClientSession& session, IUser& user, VGssapiUserContext& context);
