#include "CommonCrypto/curves/Edwards25519.h"

#include <string.h>

#include <array>

namespace {

// What an addition or a doubling gives: x = X / Z, y = Y / T.
struct GroupElementP1P1 {
  FieldElement X, Y, Z, T;
};

// An affine point of a table, prepared to be added.
struct GroupElementPrecomp {
  FieldElement YplusX, YminusX, XY2d;
};

// Any other point, prepared to be added again and again.
struct GroupElementCached {
  FieldElement YplusX, YminusX, Z, T2d;
};

constexpr FieldElement kMinusOne = -FieldElement(1);
constexpr FieldElement kD = -FieldElement(121665) * Invert(121666);
constexpr FieldElement k2D = kD + kD;
constexpr FieldElement kRootOfMinusOne = Square(PowerForRoot(2)) * 2;
constexpr GroupElementP3 kNeutral = {{0, 1, 1}, 0};

constexpr GroupElementP2 ToP2(const GroupElementP1P1& p) {
  return {p.X * p.T, p.Y * p.Z, p.Z * p.T};
}

constexpr GroupElementP3 ToP3(const GroupElementP1P1& p) {
  return {{p.X * p.T, p.Y * p.Z, p.Z * p.T}, p.X * p.Y};
}

constexpr GroupElementCached ToCached(const GroupElementP3& p) {
  return {p.Y + p.X, p.Y - p.X, p.Z, p.T * k2D};
}

constexpr GroupElementP1P1 Double(const GroupElementP2& p) {
  const FieldElement xx = Square(p.X), yy = Square(p.Y), zz = Square(p.Z);
  const FieldElement sum = yy + xx;
  return {Square(p.X + p.Y) - sum, sum, yy - xx, zz + zz + xx - yy};
}

constexpr GroupElementP1P1 Add(const GroupElementP3& p, const GroupElementCached& q) {
  const FieldElement a = (p.Y + p.X) * q.YplusX, b = (p.Y - p.X) * q.YminusX;
  const FieldElement c = p.T * q.T2d, zz = p.Z * q.Z;
  return {a - b, a + b, zz + zz + c, zz + zz - c};
}

constexpr GroupElementP1P1 Add(const GroupElementP3& p, const GroupElementPrecomp& q) {
  const FieldElement a = (p.Y + p.X) * q.YplusX, b = (p.Y - p.X) * q.YminusX;
  const FieldElement c = p.T * q.XY2d;
  return {a - b, a + b, p.Z + p.Z + c, p.Z + p.Z - c};
}

constexpr GroupElementCached operator-(const GroupElementCached& p) {
  return {p.YminusX, p.YplusX, p.Z, -p.T2d};
}

constexpr GroupElementPrecomp operator-(const GroupElementPrecomp& p) {
  return {p.YminusX, p.YplusX, -p.XY2d};
}

constexpr bool IsZero(const FieldElement& f) {
  uint8_t bytes[32] = {}, bits = 0;
  f.ToBytes(bytes);
  for (const uint8_t byte : bytes) bits |= byte;
  return bits == 0;
}

constexpr bool IsOdd(const FieldElement& f) {
  uint8_t bytes[32] = {};
  f.ToBytes(bytes);
  return bytes[0] & 1;
}

// With u / v = x^2, x is u v^3 (u v^7)^((p - 5) / 8) or that times the root of -1.
constexpr bool Decode(GroupElementP3& out, const uint8_t encoded[32], bool negate) {
  const FieldElement y = FieldElement::FromBytes(encoded);
  const FieldElement yy = Square(y);
  const FieldElement u = yy - 1, v = yy * kD + 1;
  const FieldElement v3 = Square(v) * v;
  FieldElement x = u * v3 * PowerForRoot(u * Square(v3) * v);
  const FieldElement vxx = v * Square(x);
  if (!IsZero(u - vxx)) {
    if (!IsZero(u + vxx)) return false;
    x = x * kRootOfMinusOne;
  }
  const bool odd = encoded[31] >> 7;
  if (IsOdd(x) != (odd != negate)) x = x * kMinusOne;
  out = {{x, y, 1}, x * y};
  return true;
}

// The base point has y = 4/5 and an even x.
constexpr GroupElementP3 MakeBasePoint() {
  uint8_t encoded[32] = {};
  (FieldElement(4) * Invert(5)).ToBytes(encoded);
  GroupElementP3 base;
  Decode(base, encoded, false);
  return base;
}

constexpr GroupElementP3 kBasePoint = MakeBasePoint();

// Makes table entries of points, with one inversion for all of them.
template <size_t N>
constexpr std::array<GroupElementPrecomp, N> Precompute(
    const std::array<GroupElementP3, N>& points) {
  std::array<FieldElement, N> before;  // the product of all Z before this one
  FieldElement product = 1;
  for (size_t i = 0; i < N; ++i) {
    before[i] = product;
    product = product * points[i].Z;
  }
  std::array<GroupElementPrecomp, N> entries;
  FieldElement inverse = Invert(product);
  for (size_t i = N; i-- > 0;) {
    const FieldElement x = points[i].X * inverse * before[i], y = points[i].Y * inverse * before[i];
    inverse = inverse * points[i].Z;
    entries[i] = {y + x, y - x, x * y * k2D};
  }
  return entries;
}

constexpr int kRows = 32, kRowSize = 8;

using BaseTable = std::array<GroupElementPrecomp, size_t{kRows} * kRowSize>;

// Entry j of row i, at 8i + j, is (j + 1) * 256^i * B.
constexpr BaseTable MakeBaseTable() {
  std::array<GroupElementP3, size_t{kRows} * kRowSize> points;
  GroupElementP3 first = kBasePoint;
  for (int row = 0; row < kRows; ++row) {
    const GroupElementCached step = ToCached(first);
    GroupElementP3 point = first;
    for (int j = 0; j < kRowSize; ++j) {
      points[row * kRowSize + j] = point;
      if (j + 1 < kRowSize) point = ToP3(Add(point, step));
    }
    first = point;  // 8 times the first; five doublings more make 256
    for (int i = 0; i < 5; ++i) first = ToP3(Double(first));
  }
  return Precompute(points);
}

constexpr BaseTable kBaseTable = MakeBaseTable();

template <size_t N>
constexpr std::array<GroupElementP3, N> OddMultiples(const GroupElementP3& point) {
  std::array<GroupElementP3, N> multiples;
  const GroupElementCached twice = ToCached(ToP3(Double(point)));
  multiples[0] = point;
  for (size_t i = 1; i < N; ++i) multiples[i] = ToP3(Add(multiples[i - 1], twice));
  return multiples;
}

// Windows of the double multiplication: a window of w bits needs the odd multiples below 2^(w-1).
// Those of B cost nothing at run time, so its window is wider.
constexpr int kPointWindow = 5, kBaseWindow = 8;

constexpr auto kOddMultiplesOfBase = Precompute(OddMultiples<1 << (kBaseWindow - 2)>(kBasePoint));

// The multiple `digit`, from -8 to 8, of the row's point. Reads the whole row whatever the digit.
GroupElementPrecomp Select(const GroupElementPrecomp row[kRowSize], int digit) {
  const uint32_t negative = static_cast<uint32_t>(digit) >> 31;
  const uint32_t size = (static_cast<uint32_t>(digit) ^ (0 - negative)) + negative;
  const uint64_t none = MaskFromBit((size - 1) >> 31);
  GroupElementPrecomp entry = {OnlyIf(none, 1), OnlyIf(none, 1), 0};
#pragma GCC unroll 8
  for (uint32_t j = 0; j < kRowSize; ++j) {
    const uint64_t chosen = MaskFromBit(((size ^ (j + 1)) - 1) >> 31);
    entry.YplusX = entry.YplusX + OnlyIf(chosen, row[j].YplusX);
    entry.YminusX = entry.YminusX + OnlyIf(chosen, row[j].YminusX);
    entry.XY2d = entry.XY2d + OnlyIf(chosen, row[j].XY2d);
  }
  const uint64_t negate = MaskFromBit(negative);
  FieldElement negated = -entry.XY2d;
  SwapIf(negate, entry.YplusX, entry.YminusX);
  SwapIf(negate, entry.XY2d, negated);
  return entry;
}

// Writes a scalar below 2^253 as a sum of digits[i] * 2^i where each digit is zero or odd, less
// than 2^(window-1) in size, and followed by window-1 zeros or more.
void SlidingDigits(int8_t digits[256], const uint8_t scalar[32], int window) {
  uint64_t words[5] = {};
  for (int i = 0; i < 4; ++i) words[i] = curve25519::Load64(scalar + 8 * i);
  memset(digits, 0, 256);
  int carry = 0;
  for (int bit = 0; bit < 256;) {
    const int word = bit / 64, shift = bit % 64;
    uint64_t bits = words[word] >> shift;
    if (shift > 64 - window) bits |= words[word + 1] << (64 - shift);
    const int value = static_cast<int>(bits & ((1 << window) - 1)) + carry;
    if (value % 2 == 0) {
      ++bit;
      continue;
    }
    carry = value >> (window - 1);
    digits[bit] = static_cast<int8_t>(value - (carry << window));
    bit += window;
  }
}

}  // namespace

GroupElementP3 GeScalarMultBase(const uint8_t a[32]) {
  // 64 digits to the base 16, from -8 to 7; the last takes the final carry and may be 8.
  int8_t digits[64];
  int carry = 0;
  for (int i = 0; i < 64; ++i) {
    const int digit = ((a[i / 2] >> (4 * (i % 2))) & 15) + carry;
    carry = i < 63 ? (digit + 8) >> 4 : 0;
    digits[i] = static_cast<int8_t>(digit - (carry << 4));
  }

  // The rows are 256 apart, so one table serves the odd digits, and after four doublings the even
  // ones.
  GroupElementP3 sum = kNeutral;
  for (int i = 1; i < 64; i += 2) {
    sum = ToP3(Add(sum, Select(&kBaseTable[i / 2 * kRowSize], digits[i])));
  }
  GroupElementP2 doubled = sum;
  for (int i = 0; i < 3; ++i) doubled = ToP2(Double(doubled));
  sum = ToP3(Double(doubled));
  for (int i = 0; i < 64; i += 2) {
    sum = ToP3(Add(sum, Select(&kBaseTable[i / 2 * kRowSize], digits[i])));
  }
  explicit_bzero(digits, sizeof digits);
  return sum;
}

GroupElementP2 GeDoubleScalarMultVartime(const uint8_t a[32], const GroupElementP3& A,
                                         const uint8_t b[32]) {
  int8_t digitsA[256], digitsB[256];
  SlidingDigits(digitsA, a, kPointWindow);
  SlidingDigits(digitsB, b, kBaseWindow);

  constexpr size_t kMultiples = 1 << (kPointWindow - 2);
  std::array<GroupElementCached, kMultiples> multiples;
  const std::array<GroupElementP3, kMultiples> points = OddMultiples<kMultiples>(A);
  for (size_t i = 0; i < kMultiples; ++i) multiples[i] = ToCached(points[i]);

  int i = 255;
  while (i >= 0 && digitsA[i] == 0 && digitsB[i] == 0) --i;
  GroupElementP2 sum = kNeutral;
  for (; i >= 0; --i) {
    GroupElementP1P1 next = Double(sum);
    const auto add = [&next](const auto& oddMultiples, int digit) {
      if (digit > 0) next = Add(ToP3(next), oddMultiples[digit / 2]);
      if (digit < 0) next = Add(ToP3(next), -oddMultiples[-digit / 2]);
    };
    add(multiples, digitsA[i]);
    add(kOddMultiplesOfBase, digitsB[i]);
    sum = ToP2(next);
  }
  return sum;
}

bool GeFromBytesNegateVartime(GroupElementP3& out, const uint8_t encoded[32]) {
  return Decode(out, encoded, true);
}

void GeToBytes(uint8_t encoded[32], const GroupElementP2& point) {
  const FieldElement inverse = Invert(point.Z);
  uint8_t x[32];
  (point.X * inverse).ToBytes(x);
  (point.Y * inverse).ToBytes(encoded);
  encoded[31] |= static_cast<uint8_t>(x[0] << 7);
}
