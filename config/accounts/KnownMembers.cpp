/*
 * Remembers, in a fixed-size shared table, whether an account was in a group. Note overwrites the
 * slot that the hash of both names selects, and Find answers only if the slot still holds that
 * hash.
 */
#include "config/accounts/KnownMembers.h"

#include <array>

#include "CommonCrypto/Hasher.h"
#include "Library/VUtils/system/SharedTable.h"

namespace {

struct Entry {
  std::array<uint64_t, 2> key;
  bool isMember;
};

// Each has one place, which the next one may take.
using Entries = std::array<Entry, 16384>;
SharedTable<Entries> knownMembers;

void WithEntry(const VString& group, const VString& account, const auto& work) {
  // The line break keeps pairs apart: "ab" with "c" and "a" with "bc" would otherwise hash the
  // same text.
  const auto key = ComputeShortHash(std::string(group) + '\n' + std::string(account));
  knownMembers.With([&](Entries& entries) { work(entries[key[0] % entries.size()], key); });
}

}  // namespace

bool known_members::OpenTable(int* error, const char* path) {
  return knownMembers.Open(error, path);
}

void known_members::Note(const VString& group, const VString& account, bool isMember) {
  WithEntry(group, account, [&](Entry& entry, const auto& key) { entry = {key, isMember}; });
}

std::optional<bool> known_members::Find(const VString& group, const VString& account) {
  std::optional<bool> found;
  WithEntry(group, account, [&](const Entry& entry, const auto& key) {
    // An empty result means unknown, which differs from a remembered false.
    if (entry.key == key) found = entry.isMember;
  });
  return found;
}
