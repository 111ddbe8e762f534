#pragma once

#include <optional>
#include <string>

#include "Library/VUtils/messages/MessageModule.h"
#include "Library/VUtils/objects/VUnknown.h"
#include "Library/VUtils/objects/VUnknownPointer.h"
#include "Library/VUtils/text/VBasicString.h"

class VReportMessageParams;

// Topics are those of the log (VLogEvent.h).
inline constexpr int32_t kNoTopic = -1;

// How every component reports a failure or an event: an identifier (0 is success, an errno is the
// system's) and the texts to insert. Operations that can fail fill one that the caller gives. The
// text is looked up and formatted on the first request; the pointer stays valid until the next
// request, change or destruction.
class IReportMessageParams : public IUnknown {
 public:
  // As a fresh message with this identifier.
  virtual void Reset(uint32_t id) = 0;
  virtual void CopyFrom(const IReportMessageParams* other) = 0;
  virtual const VReportMessageParams& GetImplementation() const = 0;

  virtual uint32_t GetMessageId() const = 0;
  virtual void SetMessageId(uint32_t id) = 0;  // keeps the inserts
  virtual int32_t GetTopic() const = 0;
  virtual void SetTopic(int32_t topic) = 0;
  // The SFTP status, where the failure has one.
  virtual uint64_t GetExtraValue() const = 0;
  virtual void SetExtraValue(uint64_t value) = 0;

  virtual void AddInsert(const char* text) = 0;
  virtual void AddInsert(const wchar_t* text) = 0;
  // The single-line text of another identifier, as one insert.
  virtual void AddMessageInsert(uint32_t id) = 0;
  // A number through an insert such as "%1!d!" or "%1!08x!".
  virtual void AddFormattedInsert(const wchar_t* format, uint64_t value) = 0;
  virtual const VArray<VUnicodeString>& GetInserts() const = 0;

  virtual const MessageModule& GetModule() const = 0;
  virtual const wchar_t* GetText() const = 0;
  virtual const wchar_t* GetTextTrimmed() const = 0;  // without the last line feed
  virtual const wchar_t* GetSingleLineText() const = 0;
  virtual const wchar_t* GetSingleLineTextTrimmed() const = 0;
  // The text and where it was reported, put together by the template `formatId`.
  virtual const wchar_t* GetTextWithSource(uint32_t formatId) const = 0;
  // Of the text that was asked for last; 0 before. No program calls this yet.
  virtual size_t GetTextLength() const = 0;
};

class VReportMessageParams : public VUnknown<IReportMessageParams> {
 public:
  explicit VReportMessageParams(uint32_t id = 0, const MessageModule& module = ProgramMessages());
  VReportMessageParams(uint32_t id, const char* sourceFile, int sourceLine,
                       const MessageModule& module = ProgramMessages());
  VReportMessageParams(const VReportMessageParams& other) = default;
  VReportMessageParams(VReportMessageParams&& other) noexcept;  // leaves a fresh message with id 0
  VReportMessageParams& operator=(const VReportMessageParams& other) = default;
  VReportMessageParams& operator=(VReportMessageParams&& other) noexcept;

  // For building one in an expression: VReportMessageParams(msg::X).With(path).
  template <class T>
  VReportMessageParams& With(const T& insert) {
    AddInsert(insert);
    return *this;
  }

  bool operator==(uint32_t id) const { return content_.id == id; }

  void Reset(uint32_t id) override;
  void CopyFrom(const IReportMessageParams* other) override;
  const VReportMessageParams& GetImplementation() const override { return *this; }
  uint32_t GetMessageId() const override { return content_.id; }
  void SetMessageId(uint32_t id) override;
  int32_t GetTopic() const override { return content_.topic; }
  void SetTopic(int32_t topic) override { content_.topic = topic; }
  uint64_t GetExtraValue() const override { return content_.extraValue; }
  void SetExtraValue(uint64_t value) override { content_.extraValue = value; }
  void AddInsert(const char* text) override;
  void AddInsert(const wchar_t* text) override;
  void AddInsert(const std::string& text) { AddInsert(text.c_str()); }
  void AddInsert(const std::wstring& text) { AddInsert(text.c_str()); }
  void AddInsert(const VString& text) { AddInsert(text.c_str()); }
  void AddInsert(const VUnicodeString& text) { AddInsert(text.c_str()); }
  void AddMessageInsert(uint32_t id) override;
  void AddFormattedInsert(const wchar_t* format, uint64_t value) override;
  void AddPointerInsert(const void* pointer);  // no program calls this yet
  void AddSourceLocationInserts();
  const VArray<VUnicodeString>& GetInserts() const override { return content_.inserts; }
  void SetModule(const MessageModule& module);  // no program calls this yet
  const MessageModule& GetModule() const override { return *content_.module; }

  const wchar_t* GetText() const override;
  const wchar_t* GetTextTrimmed() const override;
  const wchar_t* GetSingleLineText() const override;
  const wchar_t* GetSingleLineTextTrimmed() const override;
  const wchar_t* GetTextWithSource(uint32_t formatId) const override;
  size_t GetTextLength() const override;
  // A trimmed text to keep: of one line for any width but 0.
  std::wstring CopyTextTrimmed(uint32_t width) const;  // no program calls this yet

  // The single-line text of an identifier with its placeholders as they stand.
  static std::wstring GetMessageTextForId(uint32_t id,
                                          const MessageModule& module = ProgramMessages());

 private:
  struct Content {
    uint32_t id = 0;
    const MessageModule* module = &ProgramMessages();
    int32_t topic = kNoTopic;
    VArray<VUnicodeString> inserts = {};
    const char* sourceFile = nullptr;  // a constant string of the reporting code
    int sourceLine = 0;
    uint64_t extraValue = 0;
  };
  struct CachedText {
    uint32_t flags;
    bool trimmed;
    std::wstring text;
  };

  const wchar_t* TextWithFlags(uint32_t flags, bool trimmed) const;

  Content content_;
  mutable std::optional<CachedText> cache_;  // the latest text asked for
  mutable std::wstring textWithSource_;
};
