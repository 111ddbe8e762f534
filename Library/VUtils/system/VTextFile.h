#pragma once

#include "Library/VUtils/system/VFile.h"
#include "Library/VUtils/text/FormatArgument.h"

enum class TextEncoding { Detect = 0, Locale, UTF8, UTF16LittleEndian, UTF16BigEndian };
enum class LineEnd { Platform = 0, Cr, Lf, CrLf };

// A file of lines. A new file gets the byte-order mark of its encoding (Detect writes UTF-16, little-
// endian); an existing one is read by its mark, and without one in the locale's encoding. Any line end
// is accepted when reading.
class VTextFile : public VFile {
 public:
  void SetEncoding(TextEncoding encoding) { encoding_ = encoding; }
  TextEncoding GetEncoding() const { return encoding_; }
  void SetLineEnd(LineEnd style) { lineEnd_ = style; }
  // Brackets every read and write by a record lock, for files that processes share.
  void SetRegionLocking(bool on) { regionLocking_ = on; }

  using VFile::Open;
  bool Open(const wchar_t* path, uint32_t access, FileDisposition disposition) override;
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
  template <class... Arguments>
  bool WriteLineFormat(const wchar_t* format, const Arguments&... arguments) {
    VUnicodeString text;
    text.FormatMessage(format, arguments...);
    return WriteLine(text);
  }

 private:
  static constexpr size_t kBufferSize = 4096;

  template <class C>
  bool ReadLineAs(VBasicString<C>& line);
  template <class C>
  bool TakeLine(std::basic_string_view<C> available, size_t& taken, VBasicString<C>& line);
  void ResetText();
  bool WriteMark();
  bool FillBuffer();
  void DetectEncoding();
  void Decode();
  bool WriteEncoded(std::string_view bytes);

  TextEncoding encoding_ = TextEncoding::Detect;
  LineEnd lineEnd_ = LineEnd::Platform;
  bool regionLocking_ = false;

  char buffer_[kBufferSize];
  uint64_t base_ = 0;      // file offset of the buffer
  size_t fill_ = 0;        // bytes in it
  uint64_t position_ = 0;  // next byte to read or write, from base_
  bool pendingCr_ = false; // a line ended with CR; a following LF belongs to it
  VUnicodeString decoded_;
  size_t decodedPosition_ = 0;
};
