#pragma once

#include "ssh/algorithms/AlgorithmTables.h"

// Lists of algorithm names joined by ",": as configured, on the wire, and for people. Disabled
// algorithms are as good as unknown. Names on the wire are compared exactly; only what people write
// (ValidateAlgorithmList) may differ in case.
namespace SSH {

enum class SshRsa { Drop, Allow };  // "ssh-rsa", which signs with SHA-1
// The list for the wire: the configured names, in their order, that the table has.
VString IntersectAlgorithmList(const VString& list, const AlgorithmTable& table,
                               SshRsa sshRsa = SshRsa::Allow);

// Turns names as people write them into wire names: «AES-256-CTR», «aes256-ctr» and
// «AES-256-CTR [ aes256-ctr ]» are the same. False when one is unknown; the others are in `names`.
bool ValidateAlgorithmList(const VString& list, VString& names, const AlgorithmTable& table);

// What to leave out of a list of all enabled algorithms.
enum AlgorithmFilter {
  kWithoutNone = 1,
  kWithoutSshRsa = 2,
  kOnlyRecommended = 4,
  kWithoutGssapi = 8
};
VString JoinEnabledNames(const AlgorithmTable& table, int filter = 0);

// Display names, with kWithWireNames as «AES-256-CTR [ aes256-ctr ]» where they differ.
enum DisplayOptions { kWithWireNames = 1, kKeepUnknown = 2 };
VString JoinEnabledDisplayNames(const AlgorithmTable& table, int filter = 0, int options = 0);
// The display names of a configured list. False when it left out a name: a disabled one, or an
// unknown one without kKeepUnknown.
bool DescribeAlgorithmList(const VString& list, VString& text, const AlgorithmTable& table,
                           int options = 0);

}  // namespace SSH
