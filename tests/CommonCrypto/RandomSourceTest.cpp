/*
 * Checks that random bytes don't repeat, not even between forked processes, and that they are
 * refused when the system gives no seed. Children draw from the source that the parent opened and
 * send back what they got. A process can't undo the system's refusal once it is set up, so that
 * happens in a child alone.
 */
#include "CommonCrypto/RandomSource.h"

#include <cryptopp/cryptlib.h>
#include <gtest/gtest.h>
#include <linux/filter.h>
#include <linux/seccomp.h>
#include <sys/prctl.h>
#include <sys/syscall.h>

#include <cerrno>
#include <cstddef>
#include <set>

#include "CommonCrypto/WeakRandomSource.h"
#include "tests/support/ChildProcess.h"

// A failed draw gives an empty text, which can't be mistaken for random bytes.
static std::string Draw(IRandomSource& source, size_t length) {
  std::string bytes(length, '\0');
  return source.GenerateBlock(reinterpret_cast<uint8_t*>(bytes.data()), length) ? bytes : "";
}

TEST(RandomSource, NeverRepeats) {
  const auto source = GetRandomSource();
  ASSERT_TRUE(source);
  std::set<std::string> blocks;
  size_t count = 0;
  for (const size_t length : {8, 1000, 992, 70000, 16, 5000}) {
    const std::string bytes = Draw(*source, length);
    ASSERT_EQ(bytes.size(), length);
    // This makes 9627 pieces of 8 bytes, and two equal ones are practically impossible by chance.
    for (size_t i = 0; i + 8 <= length; i += 8, ++count) blocks.insert(bytes.substr(i, 8));
  }
  EXPECT_EQ(blocks.size(), count);

  std::string bytes(20000, '\0');
  ASSERT_TRUE(source->GenerateNonZeroBlock(reinterpret_cast<uint8_t*>(bytes.data()), bytes.size()));
  // Ordinary random bytes would have about 78 zeros in 20000.
  EXPECT_EQ(bytes.find('\0'), std::string::npos);
}

// Each session is a process of its own; two that draw the same bytes would share keys and nonces.
TEST(RandomSource, GivesEveryForkedProcessItsOwnBytes) {
  const auto source = GetRandomSource();
  ASSERT_TRUE(source);
  CryptoPP::RandomNumberGenerator* rng = GetCryptoRng();
  ASSERT_TRUE(rng);
  Draw(*source, 1);  // the pool is filled before the fork

  const auto drawHeld = [&] { return Draw(*source, 32); };
  const auto drawCrypto = [&] {
    std::string bytes(32, '\0');
    rng->GenerateBlock(reinterpret_cast<uint8_t*>(bytes.data()), bytes.size());
    return bytes;
  };
  std::set<std::string> blocks = {AnswerOfChild(drawHeld), AnswerOfChild(drawHeld),
                                  AnswerOfChild(drawCrypto), AnswerOfChild(drawCrypto)};
  // The parent draws after its children, from the state they were forked with: a pool that was
  // merely copied would give it the same bytes as a child.
  blocks.insert(drawHeld());
  EXPECT_EQ(blocks.size(), 5u);
  // An empty text would mean that a draw had failed.
  EXPECT_FALSE(blocks.contains(""));
}

// From here on the system refuses this process its random bytes.
static bool CutOffSystemRandom() {
  // The filter loads the number of the system call. For getrandom it goes on to the next step,
  // which answers ENOSYS; for others the jump skips that step and the call goes through.
  sock_filter steps[] = {
      BPF_STMT(BPF_LD | BPF_W | BPF_ABS, offsetof(seccomp_data, nr)),
      BPF_JUMP(BPF_JMP | BPF_JEQ | BPF_K, SYS_getrandom, 0, 1),
      BPF_STMT(BPF_RET | BPF_K, SECCOMP_RET_ERRNO | ENOSYS),
      BPF_STMT(BPF_RET | BPF_K, SECCOMP_RET_ALLOW),
  };
  const sock_fprog program = {std::size(steps), steps};
  // The kernel wants this set before a process without privileges may install a filter.
  return prctl(PR_SET_NO_NEW_PRIVS, 1, 0, 0, 0) == 0 &&
         prctl(PR_SET_SECCOMP, SECCOMP_MODE_FILTER, &program) == 0;
}

TEST(RandomSource, FailsWithoutASeed) {
  // Both are taken before the cut, so that the child also tries generators that are already open.
  const auto source = GetRandomSource();
  CryptoPP::RandomNumberGenerator* rng = GetCryptoRng();
  ASSERT_TRUE(source && rng);
  const std::string answer = AnswerOfChild([&]() -> std::string {
    if (!CutOffSystemRandom()) return "not cut off";
    uint8_t byte;
    if (GetRandomSource() || GetCryptoRng()) return "the source is offered";
    if (source->GenerateBlock(&byte, 1) || source->GenerateNonZeroBlock(&byte, 1) ||
        source->IncorporateEntropy("", 1) || source->Reseed(20)) {
      return "the source works";
    }
    if (VWeakRandomSource().GenerateBlock(&byte, 1)) return "the weak source works";
    try {
      // This call returns no result, so an exception is the one sign of failure.
      rng->GenerateBlock(&byte, 1);
    } catch (const CryptoPP::Exception&) {
      return "refused";
    }
    return "the generator works";
  });
  EXPECT_EQ(answer, "refused");
}
