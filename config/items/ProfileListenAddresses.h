#pragma once

#include <vector>

#include "config/items/ListenAddress.h"
#include "config/profile/NumberedSubkeys.h"
#include "config/profile/VProfile.h"

// The addresses that the FTPS and HTTPS daemons listen on:
//
//   HTTPSListenAddresses { {address [::]:443, certificatepath /etc/tervox/server.p12} }
//
// The entries of the FTPS lists also take the numbers «requiredencryptionlevel» and
// «clientcertificateauthenticationmode». An invalid address is logged by the daemon that is to
// listen on it.
template <class Address>
class ListenAddressArray : public std::vector<Address> {
 public:
  ListenAddressArray() = default;
  explicit ListenAddressArray(const VStringArray& addresses);

  bool Parse(const VString& text, IParser& parser, IReportMessageParams& report);
  // Leaves out entries that lack the address or the certificate's path, and logs them.
  void Load(VProfileKey& key, bool withCredentials = true);
  bool Save(VProfileKey& key, bool withCredentials = true);

 private:
  NumberedSubkeys subkeys_{L"Listen Address"};
};

using FtpsListenAddressArray = ListenAddressArray<FtpsListenAddress>;
using HttpsListenAddressArray = ListenAddressArray<HttpListenAddress>;

// The list for HTTP without TLS. Its entries have the same form as those for HTTPS.
struct HttpListenAddressArray : HttpsListenAddressArray {
  HttpListenAddressArray() = default;
  // Gives all addresses port 80. Invalid and repeated ones are left out.
  explicit HttpListenAddressArray(const VStringArray& addresses);

  bool redirectToHttps = true;  // the configuration file has an option for this

  void Load(VProfileKey& key, bool withCredentials = true);
  bool Save(VProfileKey& key, bool withCredentials = true);
  bool operator==(const HttpListenAddressArray& other) const;
};

template <class List>
struct ListenAddressesForm {
  bool ParseValue(List& out, const VString& text, IParser& parser,
                  IReportMessageParams& report) const {
    return out.Parse(text, parser, report);
  }
  bool ReadValue(VProfileKey& key, const wchar_t* name, List& out) const;
  // Does nothing unless the list's daemon is installed beside the running program.
  bool WriteValue(VProfileKey& key, const wchar_t* name, List& value) const;

  bool withCredentials = true;
};

template <class List>
class ProfileListenAddresses : public VProfile2<List, ListenAddressesForm<List>>,
                               public IProfileDataValidator {
 public:
  using VProfile2<List, ListenAddressesForm<List>>::VProfile2;

  // Checks the addresses, up to the first invalid one. No program calls this yet.
  bool Validate(IReportMessageParams& report) const override;
  void EnableStoredCredentials(bool enabled) { this->GetForm().withCredentials = enabled; }
};

using ProfileFtpsListenAddresses = ProfileListenAddresses<FtpsListenAddressArray>;
using ProfileHttpListenAddresses = ProfileListenAddresses<HttpListenAddressArray>;
using ProfileHttpsListenAddresses = ProfileListenAddresses<HttpsListenAddressArray>;

extern template class ListenAddressArray<FtpsListenAddress>;
extern template class ListenAddressArray<HttpListenAddress>;
extern template struct ListenAddressesForm<FtpsListenAddressArray>;
extern template struct ListenAddressesForm<HttpListenAddressArray>;
extern template struct ListenAddressesForm<HttpsListenAddressArray>;
extern template class ProfileListenAddresses<FtpsListenAddressArray>;
extern template class ProfileListenAddresses<HttpListenAddressArray>;
extern template class ProfileListenAddresses<HttpsListenAddressArray>;
