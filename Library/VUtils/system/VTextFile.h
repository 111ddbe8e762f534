#pragma once

#include "Library/VUtils/system/VFile.h"
#include "Library/VUtils/text/FormatArgument.h"

enum class TextEncoding { Detect = 0, Locale, UTF8, UTF16LittleEndian, UTF16BigEndian };
enum class LineEnd { Platform = 0, Cr, Lf, CrLf };

// A file of lines. A new file gets the byte-order mark of its encoding (Detect writes little-endian
// UTF-16); an existing one is read by its mark, and without one in the locale's encoding. Any line
// end is accepted when reading. A byte that can't be decoded becomes the character of that value.
//
// Reading and writing go on from one position: behind the last line read or text written.
class VTextFile : public VFile {
 public:
  void SetEncoding(TextEncoding encoding) { encoding_ = encoding; }
  void SetLineEnd(LineEnd style) { lineEnd_ = style; }
  const char* GetLineEndText() const;
  // Brackets every read and write by a record lock, for files that processes share. No program
  // calls this yet.
  void SetRegionLocking(bool on) { regionLocking_ = on; }

  using VFile::Open;
  bool Open(const char* nativePath, uint32_t access, FileDisposition disposition) override;
  bool Seek(int64_t offset, int whence) override;
  bool Truncate() override;

  // False at the end of the file (last error msg::EndOfFile) or when reading fails.
  bool ReadLine(VUnicodeString& line);
  bool ReadLine(VString& line);

  // Unbuffered; a failure leaves the position.
  bool Write(const VUnicodeString& text);
  bool Write(const VString& text);
  bool WriteLine(const VUnicodeString& text);
  bool WriteLine(const VString& text);
  // Formatted as FormatText.h describes, with a wide or a narrow format.
  template <class C, class... Arguments>
  bool WriteLineFormat(const C* format, const Arguments&... arguments) {
    VBasicString<C> text;
    text.FormatMessage(format, arguments...);
    return WriteLine(text);
  }

 private:
  static constexpr size_t kBufferSize = 4096;
  static constexpr size_t kLongestCharacter = 4;  // in bytes, in every encoding

  void ResetText(uint64_t offset);
  bool WriteMark();
  void TakeMark();
  bool FillBuffer();
  size_t DecodeCharacter(wchar_t& character) const;
  template <class C, class Decode>
  bool ReadLineBy(Decode decode, VBasicString<C>& line);
  bool WriteBytes(std::string_view bytes);

  TextEncoding encoding_ = TextEncoding::Detect;
  LineEnd lineEnd_ = LineEnd::Platform;
  bool regionLocking_ = false;

  unsigned char buffer_[kBufferSize];
  uint64_t base_ = 0;    // file offset of the buffer
  size_t fill_ = 0;      // bytes in it
  size_t position_ = 0;  // next byte to read or write, from base_
};
