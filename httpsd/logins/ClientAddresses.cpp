#include "httpsd/logins/ClientAddresses.h"

#include <string>

#include "Library/VUtils/net/InternetAddress.h"

bool AcceptAddress(SharedLogin& login, std::string_view address) {
  if (address.empty()) return false;
  if (address == login.clientAddress || address == login.otherAddress) return true;
  const AddressPointer client =
      CreateInternetAddressFromText(std::string(address).c_str(), /*port=*/0);
  if (!client) return false;
  for (const char* const text : {login.clientAddress, login.otherAddress}) {
    if (!*text) continue;  // an empty text would be read as the address 0.0.0.0
    const AddressPointer known = CreateInternetAddressFromText(text, /*port=*/0);
    if (!known || known->GetFamily() != client->GetFamily()) continue;
    return client->IsInNetwork(known.Get(), client->GetFamily() == AF_INET6 ? 64 : 32);
  }
  if (address.size() >= sizeof login.otherAddress) return false;
  login.otherAddress[address.copy(login.otherAddress, address.size())] = '\0';
  return true;
}
