/*
 * Keeps the process's table of primes for group exchange and picks from it. LoadGexModuliTable
 * replaces the table, parsing a file line by line and sorting the entries by size at the end.
 * ChooseGexModulus relies on that order for its binary searches and returns a pointer into the
 * table.
 */
#include "ssh/kex/GexModuli.h"

#include <algorithm>
#include <optional>
#include <sstream>
#include <string>
#include <vector>

#include "Library/VUtils/system/VTextFile.h"
#include "Library/VUtils/text/Hex.h"
#include "ssh/packet/SshMessages.h"

namespace SSH2 {
namespace {

std::vector<GexModulus> moduli;  // in ascending order of size

std::optional<CryptoPP::Integer> ParseHexadecimal(std::wstring digits) {
  // Two digits make a byte, so an odd count gets a leading zero: 5 becomes 05.
  if (digits.size() % 2 != 0) digits.insert(0, 1, L'0');
  std::vector<uint8_t> bytes(digits.size() / 2);
  if (!VHexToBytes(digits, bytes.data())) return {};
  return CryptoPP::Integer(bytes.data(), bytes.size());
}

// A line has time, type, tests, trials, size, generator and modulus. The size is one bit too small.
std::optional<GexModulus> ParseLine(const VUnicodeString& line) {
  constexpr uint32_t kSafePrime = 2;
  constexpr uint32_t kComposite = 1, kProbablyPrime = 4;  // results of tests

  std::wistringstream fields(line.c_str());
  std::wstring time, trials, generatorText, primeText;
  uint32_t type = 0, tests = 0, size = 0;
  // A missing or malformed field makes the stream fail, which the next line tests.
  fields >> time >> type >> tests >> trials >> size >> generatorText >> primeText;
  if (!fields || type != kSafePrime) return {};
  // The tests are a set of bits. 6 passes, as it contains 4 but not 1; 5 fails for its 1, and 2
  // for want of the 4.
  if (!(tests & kProbablyPrime) || tests & kComposite) return {};

  const auto generator = ParseHexadecimal(generatorText);
  const auto prime = ParseHexadecimal(primeText);
  // A line that says 2047 must hold a prime of exactly 2048 bits.
  if (!generator || !prime || prime->BitCount() != size + 1) return {};
  return GexModulus{size + 1, *prime, *generator};
}

}  // namespace

bool LoadGexModuliTable(const wchar_t* path, VReportMessageParams& report) {
  // Cleared before the file is opened, so a failure leaves an empty table and not the old one.
  moduli.clear();
  if (!path) return true;
  VTextFile file;
  if (!file.Open(path, kGenericRead, FileDisposition::OpenExisting)) {
    report.Reset(static_cast<uint32_t>(VGetLastError()));
    return false;
  }

  VUnicodeString line;
  for (int number = 1; file.ReadLine(line); ++number) {
    line.Trim();
    // Skipped lines still count, so a reported number is the line's place in the file.
    if (line.IsEmpty() || line[0] == L'#') continue;
    if (auto modulus = ParseLine(line)) {
      moduli.push_back(std::move(*modulus));
    } else {
      // Each unusable line replaces the report, so the last one is named.
      report = VReportMessageParams(msg::PrimesLineUnusable).With(std::to_string(number));
    }
  }
  std::ranges::stable_sort(moduli, {}, &GexModulus::bits);
  return true;
}

bool HasGexModuli() {
  return !moduli.empty();
}

const GexModulus* ChooseGexModulus(uint32_t minimum, uint32_t preferred, uint32_t maximum,
                                   CryptoPP::RandomNumberGenerator& rng) {
  // The range from first to last holds the sizes from minimum through maximum, both included.
  const auto first = std::ranges::lower_bound(moduli, minimum, {}, &GexModulus::bits);
  const auto last = std::ranges::upper_bound(moduli, maximum, {}, &GexModulus::bits);
  if (first >= last) return nullptr;

  // With sizes 2048, 3072, 3072 and 4096, all within the bounds, a preferred 3000 leads to one of
  // the two of 3072. A preferred 8192 is reached by none, so the choice falls back to 4096.
  auto best = std::ranges::lower_bound(first, last, preferred, {}, &GexModulus::bits);
  if (best == last) {
    best = std::ranges::lower_bound(first, last, last[-1].bits, {}, &GexModulus::bits);
  }
  const auto end = std::ranges::upper_bound(best, last, best->bits, {}, &GexModulus::bits);
  // GenerateWord32 includes its upper bound, hence the 1 taken off. There is at least one entry,
  // since best lies before last.
  return &best[rng.GenerateWord32(0, static_cast<uint32_t>(end - best) - 1)];
}

}  // namespace SSH2
