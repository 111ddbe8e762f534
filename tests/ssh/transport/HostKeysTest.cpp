/*
 * Tests the process-wide list of host keys and the counted starting and stopping of the library
 * that holds it. Keys are generated into a temporary folder, loaded by path and then looked up by
 * algorithm. Both tests disturb shared state, so the first reloads the usual key at its end and
 * the second runs in a child process.
 */
#include "ssh/transport/HostKeys.h"

#include "tests/ssh/transport/TransportPair.h"
#include "tests/support/ChildProcess.h"

namespace SSH2 {
namespace {

std::vector<std::string> GetLoadedAlgorithms() {
  std::vector<std::string> names;
  for (const auto& key : GetHostKeys()) names.push_back(std::string(key->GetAlgorithmName()));
  return names;
}

TEST(HostKeysTest, ThereIsOneForEachAlgorithmInTheOrderOfLoading) {
  const TemporaryFolder folder;
  const auto makeKey = [&](const char* name, const char* algorithm) {
    const VUnicodeString path = VFileNameFromNative(folder / name);
    const auto key = CreatePrivateKey(algorithm);
    EXPECT_TRUE(key->Generate(1024));
    EXPECT_TRUE(CreateKeyFileByFormat(KeyFileFormat::OpenSSHPrivateV1, path.c_str())
                    ->SavePrivateKey(*key, nullptr, nullptr));
    return path;
  };
  const VUnicodeString first = makeKey("first", "ssh-rsa"), second = makeKey("second", "ssh-rsa");
  const VUnicodeString other = makeKey("other", "ssh-dss");

  ClearHostKeys();
  EXPECT_FALSE(LoadHostKey(L"/nowhere"));
  EXPECT_TRUE(LoadHostKey(first.c_str()));
  EXPECT_TRUE(LoadHostKey(other.c_str()));
  // Replaces `first`, which has the same algorithm, and goes to the end of the list, so "ssh-dss"
  // now leads.
  EXPECT_TRUE(LoadHostKey(second.c_str()));
  EXPECT_EQ(GetLoadedAlgorithms(), (std::vector<std::string>{"ssh-dss", "ssh-rsa"}));
  EXPECT_TRUE(IsHostKeyLoaded(first.c_str()));  // `second` has its algorithm

  // An RSA key is stored as "ssh-rsa" but is also found by the name of its SHA-2 signature, the
  // one it signs with when no other is asked for.
  EXPECT_EQ(FindHostKey("rsa-sha2-512"), GetHostKeys()[1].get());
  constexpr uint8_t kData[] = {1};
  SSHPacket signature;
  VString name;
  EXPECT_TRUE(GetHostKeys()[1]->Sign(kData, signature));
  EXPECT_TRUE(signature.GetString(name));
  EXPECT_EQ(name, "rsa-sha2-512");
  EXPECT_EQ(FindHostKey("ssh-ed25519"), nullptr);

  // Unloading compares the key itself, not just the algorithm as IsHostKeyLoaded does, so `first`
  // can't remove `second`.
  EXPECT_FALSE(UnloadHostKey(first.c_str()));
  EXPECT_TRUE(UnloadHostKey(second.c_str()));
  EXPECT_EQ(GetLoadedAlgorithms(), std::vector<std::string>{"ssh-dss"});
  LibraryEnvironment::LoadKey();
}

TEST(SSHLibraryTest, StartsAreCountedAndTheFirstFailureHolds) {
  // The child inherits one start, so its own makes two: the first stop leaves the keys, the second
  // clears them. After that a failed start counts as well. The second attempt repeats the first
  // one's error although it asks for no FIPS mode, and two stops are needed before a start can
  // succeed.
  EXPECT_EQ(RunInChild([] {
              VReportMessageParams error;
              const bool isRunning = InitializeSSHLibrary(false, error);
              TerminateSSHLibrary();
              const bool hadKeys = !GetHostKeys().empty();
              TerminateSSHLibrary();
              const bool hasKeys = !GetHostKeys().empty();
              const bool failed = !InitializeSSHLibrary(true, error) &&
                                  !InitializeSSHLibrary(false, error) &&
                                  error == msg::FipsModeUnsupported;
              TerminateSSHLibrary();
              TerminateSSHLibrary();
              return isRunning && hadKeys && !hasKeys && failed &&
                     InitializeSSHLibrary(false, error);
            }),
            0);
}

}  // namespace
}  // namespace SSH2
