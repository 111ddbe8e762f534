#pragma once

#include "Library/VUtils/reports/VReportMessageParams.h"
#include "Library/VUtils/system/VTime.h"

// File names made from a template such as "~/logs/%Y%M%D.log". In this order:
//
//   %NAME%             an environment variable; one that isn't set is left to the codes below
//   ~ ~user            at the start: the home directory of the process's user, or of the one named
//   %Y %y %M %D        year in four or two digits, month, day
//   %h %m %s %t        hour, minute, second, milliseconds
//   %P %F %S %H %C     values of the caller, below; no program gives any yet
//   %%                 the character itself
struct FileNameTemplateValues {
  const VSystemTime* when = nullptr;  // now, in UTC, when null

  uint32_t number = 0;  // %P when not 0, else the name part of namePath
  const wchar_t* namePath = nullptr;
  const wchar_t* folderPath = nullptr;  // %F: up to its last "/"
  const wchar_t* sText = nullptr;       // %S
  const wchar_t* hText = nullptr;       // %H, with "_" for ":"
  const wchar_t* cText = nullptr;       // %C

  // What can't be expanded stays as it stands, instead of making the result empty; %e is a line
  // feed.
  bool lenient = false;
};

VUnicodeString ExpandFileNameTemplate(const VUnicodeString& text,
                                      const FileNameTemplateValues& values = {},
                                      IReportMessageParams* error = nullptr);

// Whether the template gives this name, whatever the case of its letters. Never lenient. No program
// calls this yet.
bool MatchesFileNameTemplate(const VUnicodeString& text, const wchar_t* name,
                             FileNameTemplateValues values = {});

// Only the first step of ExpandFileNameTemplate.
VUnicodeString VExpandEnvironmentStrings(std::wstring_view text);
