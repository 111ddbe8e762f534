/*
 * Moves lists of listen addresses between the configuration text, the settings store and memory.
 * Parsing is strict and fails at the first bad entry, while loading from the store skips bad
 * entries with a warning. Each entry remembers the name of its subkey from loading, and saving
 * hands these names back to the same NumberedSubkeys object. The form's `withCredentials` governs
 * loading and saving alike.
 */
#include "config/items/ProfileListenAddresses.h"

#include <algorithm>

#include "Library/VUtils/log/Report.h"
#include "Library/VUtils/net/InternetAddress.h"
#include "Library/VUtils/system/Paths.h"
#include "Library/VUtils/system/ProcessEnvironment.h"
#include "Library/VUtils/system/VFileStatus.h"
#include "config/items/EntryWarnings.h"
#include "config/items/ItemMessages.h"

// It means HTTPS, but existing settings stores have this name.
static constexpr const wchar_t* kRedirectName = L"Redirect HTTP Listen Addresses to HTTP";

template <class Address>
ListenAddressArray<Address>::ListenAddressArray(const VStringArray& addresses) {
  for (const VUnicodeString& address : addresses) this->emplace_back().address = address;
}

// If the braces can't be read, the old list stays. If an entry is refused, the list keeps the
// entries so far, including the failed one, so after false it must not be used.
template <class Address>
bool ListenAddressArray<Address>::Parse(const VString& text, IParser& parser,
                                        IReportMessageParams& report) {
  VStringArray entries;
  if (!parser.ReadBracedItems(entries, text, report)) return false;
  this->clear();
  for (const VUnicodeString& entry : entries) {
    BlockWords words;
    if (!words.Read(entry) || !this->emplace_back().Parse(words)) {
      return parser.Fail(report, VReportMessageParams(msg::ListenAddressNotValid).With(entry));
    }
    WarnOfIgnoredWords(words.GetRest(), parser);
  }
  return true;
}

template <class Address>
void ListenAddressArray<Address>::Load(VProfileKey& key, bool withCredentials) {
  this->clear();
  subkeys_.Load(key, [&](VProfileKey& subkey, const VUnicodeString& name) {
    Address address;
    address.subkeyName = name;
    if (!address.Load(subkey)) {
      // The name can be empty. Then the address itself, as far as Load got it, tells the
      // administrator which entry is meant.
      Report(topic::kWarning, msg::AddressNotUsable, name.IsEmpty() ? address.address : name);
      return false;
    }
    if (withCredentials) address.LoadCredentials(subkey);
    this->push_back(std::move(address));
    return true;
  });
}

template <class Address>
bool ListenAddressArray<Address>::Save(VProfileKey& key, bool withCredentials) {
  // Pointers, not copies, so that subkeys_ can change the names within the entries. Their order is
  // that of the list, since `position` is used as an index into it.
  std::vector<VUnicodeString*> names;
  for (Address& address : *this) names.push_back(&address.subkeyName);
  return subkeys_.Save(key, names, [&](VProfileKey& subkey, size_t position) {
    const Address& address = (*this)[position];
    return address.Save(subkey, position) && (!withCredentials || address.SaveCredentials(subkey));
  });
}

HttpListenAddressArray::HttpListenAddressArray(const VStringArray& addresses) {
  for (const VUnicodeString& text : addresses) {
    const AddressPointer address = ParseInternetAddress(text.c_str());
    if (!address) continue;
    // The port is set before the comparison, so addresses that differ only in their ports, such as
    // 8080 and 8081, become one entry.
    address->SetPort(80);
    HttpListenAddress entry;
    entry.address = address->ToString(true);
    if (std::ranges::find(*this, entry) == end()) push_back(std::move(entry));
  }
}

void HttpListenAddressArray::Load(VProfileKey& key, bool withCredentials) {
  HttpsListenAddressArray::Load(key, withCredentials);
  uint32_t redirect;
  // Without a stored value the flag stays as it was, which is true in a new list.
  if (key.ReadDword(kRedirectName, redirect)) redirectToHttps = redirect != 0;
}

bool HttpListenAddressArray::Save(VProfileKey& key, bool withCredentials) {
  return HttpsListenAddressArray::Save(key, withCredentials) &&
         key.WriteDword(kRedirectName, redirectToHttps);
}

// Compares entry by entry, as the vector's own comparison would miss the flag. The state of
// subkeys_ doesn't count.
bool HttpListenAddressArray::operator==(const HttpListenAddressArray& other) const {
  return redirectToHttps == other.redirectToHttps && std::ranges::equal(*this, other);
}

template <class List>
bool ListenAddressesForm<List>::ReadValue(VProfileKey& key, const wchar_t* name, List& out) const {
  // A missing subkey leaves `out` alone. One that exists but has no usable entries gives true and
  // an empty list.
  if (!key.HasSubKey(name)) return false;
  out.Load(*key.OpenSubKey(name), withCredentials);
  return true;
}

template <class List>
bool ListenAddressesForm<List>::WriteValue(VProfileKey& key, const wchar_t* name,
                                           List& value) const {
  const VUnicodeString daemon = VCombinePath(GetExecutableFolder(), List::value_type::kProgram);
  // The file is checked first, so without the daemon the subkey isn't even opened. False can thus
  // mean «not installed» as well as «not saved».
  return VFileStatus(daemon.c_str()).Exists() && value.Save(*key.OpenSubKey(name), withCredentials);
}

template <class List>
bool ProfileListenAddresses<List>::Validate(IReportMessageParams& report) const {
  return std::ranges::all_of(this->GetValue(), [&](const auto& address) {
    return address.Validate(this->GetName(), report);
  });
}

// The templates are defined in this file and declared `extern` in the header, so a new list type
// needs a line in both places, or it won't link.
template class ListenAddressArray<FtpsListenAddress>;
template class ListenAddressArray<HttpListenAddress>;
template struct ListenAddressesForm<FtpsListenAddressArray>;
template struct ListenAddressesForm<HttpListenAddressArray>;
template struct ListenAddressesForm<HttpsListenAddressArray>;
template class ProfileListenAddresses<FtpsListenAddressArray>;
template class ProfileListenAddresses<HttpListenAddressArray>;
template class ProfileListenAddresses<HttpsListenAddressArray>;
