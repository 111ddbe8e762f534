#pragma once

#include <algorithm>
#include <span>

#include "config/profile/OptionLines.h"
#include "config/profile/ProfileMessages.h"
#include "config/profile/ReadConfigFile.h"
#include "config/profile/VProfileData.h"

// A set of configuration items that is read and stored as a whole. T derives from it, has the items
// as members and lists them:
//
//   struct TervoxRc : VProfileStruct<TervoxRc> {
//     VProfile<uint32_t> Umask{L"umask", 0777, {8}};
//     VProfile2<VUnicodeString, VProfileSz> Language{L"lang"};
//
//     static std::span<const Option> GetOptions() {
//       static constexpr Option kOptions[] = {
//           {Item<&TervoxRc::Umask>},
//           {Item<&TervoxRc::Language>},
//       };
//       return kOptions;
//     }
//   };
template <class T>
class VProfileStruct {
 public:
  struct Option {
    VProfileData& (*item)(T& owner);
    // Checks the item, and may set others that follow from it. Runs after the item was read from a
    // file or, with a null `parser`, after all items were read from the settings store. False, with
    // a message in the report, fails the read. After true, a message in the report is a warning.
    bool (T::*afterRead)(VProfileData& item, IParser* parser,
                         IReportMessageParams& report) = nullptr;
    // Whether the item has no effect in a file that is laid over another, as programs read it only
    // from the configuration without such files. It is set there all the same, with a warning.
    bool worksOnlyInFirstFile = false;
  };
  template <auto kMember>
  static VProfileData& Item(T& owner) {
    return owner.*kMember;
  }

  enum class FileOrder { First, Later };  // Later: laid over another file
  // Lays the statements of a file over the present values; see ReadConfigFile.h.
  bool ReadFile(const ConfigText& file, IReportMessageParams& report,
                FileOrder order = FileOrder::First) {
    OptionLines lines;
    const auto take = [&](const VUnicodeString& option, const VString& value, IParser& parser,
                          IReportMessageParams& report) {
      return TakeOption(option, value, order, lines, parser, report);
    };
    if (!ReadConfigFile(file, take, report)) return false;
    lines.WarnOfRepeated(file.path.c_str());
    return true;
  }

  // Takes every item that the key holds. A writable key then gets the others, with their defaults.
  // Then every afterRead runs; the last failure stays in the report. A key that isn't whole (see
  // VProfileKey::IsWhole) is refused: items that can't be read would be back at their defaults.
  bool ReadKey(VProfileKey& key, IReportMessageParams& report) {
    report.Reset(0);
    for (const Option& option : T::GetOptions()) option.item(Self()).LoadFromKey(key);
    if (!key.IsWhole(report)) return false;
    if (key.IsWritable()) SaveToKey(key);
    for (const Option& option : T::GetOptions()) {
      if (!option.afterRead) continue;
      VReportMessageParams outcome;
      if ((Self().*option.afterRead)(option.item(Self()), nullptr, outcome)) {
        LogConfigWarning(outcome);
      } else if (outcome.GetMessageId() != 0) {
        report.CopyFrom(&outcome);
      }
    }
    return report.GetMessageId() == 0;
  }

  // Writes the items that the key lacks and those that were changed.
  void SaveToKey(VProfileKey& key) {
    for (const Option& option : T::GetOptions()) option.item(Self()).SaveToKey(key);
  }

  // As VProfileData's functions of these names, for all items. No program calls them yet.
  bool IsModified() {
    return std::ranges::any_of(
        T::GetOptions(), [this](const Option& option) { return option.item(Self()).IsModified(); });
  }
  void Commit() {
    for (const Option& option : T::GetOptions()) option.item(Self()).Commit();
  }
  void Revert() {
    for (const Option& option : T::GetOptions()) option.item(Self()).Revert();
  }

 private:
  T& Self() { return static_cast<T&>(*this); }

  bool TakeOption(const VUnicodeString& name, const VString& value, FileOrder order,
                  OptionLines& lines, IParser& parser, IReportMessageParams& report) {
    for (const Option& option : T::GetOptions()) {
      VProfileData& item = option.item(Self());
      if (!item.HasOptionName(name)) continue;
      lines.Add(item, parser.GetLineNumber());
      if (order == FileOrder::Later && option.worksOnlyInFirstFile) {
        parser.Warn(msg::OptionWithoutEffect, item.GetOptionName());
      }
      if (!item.ParseConfigValue(value, parser, report)) return false;
      LogConfigWarning(report);
      return !option.afterRead || (Self().*option.afterRead)(item, &parser, report);
    }
    return parser.Fail(report, msg::UnknownOption);
  }
};
