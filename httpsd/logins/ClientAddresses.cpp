#include "httpsd/logins/ClientAddresses.h"

#include <string>

#include "Library/VUtils/net/InternetAddress.h"

bool AcceptAddress(SuperSession& login, std::string_view address) {
  if (address == login.clientAddress || address == login.otherAddress) return true;
  const auto parse = [](std::string_view text) {
    return CreateInternetAddressFromText(std::string(text).c_str(), /*port=*/0);
  };
  const AddressPointer client = parse(address);
  if (!client) return false;
  for (const char* const text : {login.clientAddress, login.otherAddress}) {
    const AddressPointer known = parse(text);
    if (!known || known->GetFamily() != client->GetFamily()) continue;
    return client->IsInNetwork(known.Get(), client->GetFamily() == AF_INET6 ? 64 : 32);
  }
  if (address.size() >= sizeof login.otherAddress) return false;
  login.otherAddress[address.copy(login.otherAddress, address.size())] = '\0';
  return true;
}
