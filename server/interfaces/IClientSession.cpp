#include "server/interfaces/IClientSession.h"

VString IClientSession::GetClientAddressText() const {
  const AddressPointer address = GetClientAddress();
  return address ? address->ToNarrowString(/*withPort=*/false) : VString();
}

uint16_t IClientSession::GetClientPort() const {
  const AddressPointer address = GetClientAddress();
  return address ? address->GetPort() : 0;
}
