// Blocks that held the text of a secure string are wiped before they return to the heap.

#include <gtest/gtest.h>
#include <malloc.h>

#include <cstdlib>
#include <cstring>
#include <new>

#include "Library/VUtils/objects/VBasicBuffer.h"
#include "Library/VUtils/text/Encoding.h"
#include "Library/VUtils/text/Tokenize.h"
#include "Library/VUtils/text/VBasicString.h"

static constexpr char kSecret[] = "HUNTER2";
static constexpr wchar_t kWideSecret[] = L"HUNTER2";

// Counts freed blocks that still hold the secret in either width.
static int leaks = 0;

static void CheckAndFree(void* block) {
  if (!block) return;
  // The usable size can exceed what was asked for, and the search covers all of it. Leaving the
  // terminator out of the pattern also finds a secret with other text behind it.
  const size_t size = malloc_usable_size(block);
  if (memmem(block, size, kSecret, sizeof(kSecret) - 1) ||
      memmem(block, size, kWideSecret, sizeof(kWideSecret) - sizeof(wchar_t))) {
    ++leaks;
  }
  free(block);
}

// Replacing the global operators lets the test see blocks as they are deleted. Memory must come
// from malloc here because CheckAndFree returns it with free.
void* operator new(size_t size) {
  void* block = malloc(size);
  if (!block) throw std::bad_alloc();
  return block;
}
void operator delete(void* block) noexcept {
  CheckAndFree(block);
}
void operator delete(void* block, size_t) noexcept {
  CheckAndFree(block);
}

template <class C>
static void UseSecret() {
  using String = VBasicString<C>;
  String secret(kSecret, StringMode::Secure);
  const String copy = secret;
  // Forty appends outgrow the first block, so blocks holding the secret are given back along the
  // way.
  for (int i = 0; i < 40; ++i) secret.Append('x');
  secret.SetCapacity(100);
  secret.Replace('x', 'y');
  secret.Replace(String("yy").c_str(), String("z").c_str());
  secret.Insert(0, copy.c_str(), copy.length());
  ReplaceToken(secret, String("zzz").c_str(), String("").c_str(), false);
  secret.TrimRight('z');
  secret.FormatMessage(String("%1 %2 %1!20s!").c_str(), copy, typename String::Other(copy));
  secret = copy.c_str();
  String sum = String("password: ") + copy;
  sum += copy;
  sum = String("gone");
}

TEST(SecureMemory, IsWipedBeforeItIsFreed) {
  leaks = 0;
  UseSecret<char>();
  UseSecret<wchar_t>();
  {
    VString utf8("", StringMode::Secure);
    VLocaleToUTF8(utf8, kSecret);
    VUnicodeString wide("", StringMode::Secure);
    VUTF8ToUnicode(wide, kSecret, strlen(kSecret));
    VBasicBuffer buffer(kSecret, strlen(kSecret), true);
    buffer.AppendString("more");
    VUnescapeString(VEscapeString(VString(kSecret, StringMode::Secure), ";", "\\"), "\\");
  }
  EXPECT_EQ(leaks, 0);
  { VString normal(kSecret); }
  // The counter-check: a string in normal mode is not wiped, so its block must be caught. Without
  // this, a search that never finds anything would pass too.
  EXPECT_EQ(leaks, 1) << "this test sees what is freed";
}
