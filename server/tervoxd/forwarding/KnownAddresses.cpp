#include "server/tervoxd/forwarding/KnownAddresses.h"

#include <netdb.h>
#include <strings.h>

#include <algorithm>
#include <array>
#include <cstring>
#include <fstream>
#include <sstream>
#include <string>

#include "CommonCrypto/Hasher.h"
#include "Library/VUtils/net/InternetAddress.h"
#include "Library/VUtils/system/MonotonicClock.h"
#include "Library/VUtils/system/SharedTable.h"

namespace {

using Host = std::array<uint64_t, 2>;
struct Entry {
  Host host;
  VFileTime found;  // 0: the entry is free
  sockaddr_storage address;
};

using Entries = std::array<Entry, 4096>;
SharedTable<Entries> knownAddresses;

AddressPointer Read(const Entry& entry) {
  return CreateInternetAddress(reinterpret_cast<const sockaddr*>(&entry.address),
                               sizeof entry.address);
}

}  // namespace

bool known_addresses::OpenTable(int* error, const char* path) {
  return knownAddresses.Open(error, path);
}

void known_addresses::Add(const VString& host, const std::vector<AddressPointer>& found) {
  const Host key = ComputeShortHash(host);
  knownAddresses.With([&](Entries& entries) {
    for (const AddressPointer& each : found) {
      const sockaddr* address = nullptr;
      socklen_t length = 0;
      if (!each->GetSockAddr(&address, &length) || length > sizeof(sockaddr_storage)) continue;
      auto entry = std::ranges::find_if(entries, [&](const Entry& known) {
        return known.found != 0 && known.host == key && Read(known)->IsEqual(each.Get());
      });
      if (entry == entries.end()) entry = std::ranges::min_element(entries, {}, &Entry::found);
      *entry = {key, VGetMonotonicTime(), {}};
      std::memcpy(&entry->address, address, length);
    }
  });
}

// Not by gethostent(3), which knows nothing of IPv6.
bool known_addresses::IsInHostsFile(const VString& host) {
  std::ifstream file(_PATH_HOSTS);
  for (std::string line; std::getline(file, line);) {
    std::istringstream words(line.substr(0, line.find('#')));
    std::string word;
    for (words >> word; words >> word;) {
      if (strcasecmp(word.c_str(), host.c_str()) == 0) return true;
    }
  }
  return false;
}

std::vector<AddressPointer> known_addresses::Find(const VString& host) {
  constexpr VFileTime kLongest = 24 * 3600 * kFileTimeSecond;
  const Host key = ComputeShortHash(host);
  std::vector<AddressPointer> found;
  knownAddresses.With([&](Entries& entries) {
    for (const Entry& entry : entries) {
      if (entry.found != 0 && entry.host == key && VGetElapsedSince(entry.found) < kLongest) {
        found.push_back(Read(entry));
      }
    }
  });
  return found;
}
