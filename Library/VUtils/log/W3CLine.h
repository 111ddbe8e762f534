#pragma once

#include <string>

#include "Library/VUtils/log/VReportMessageDestination.h"

// The W3C extended log format, which log-analysis tools read.

// The record as one line with its line feed. Its source and topic are named as the destination
// names them. No text from outside can begin a new field or line: what could is escaped as «%0A».
std::wstring FormatW3CLine(const VReportMessageDestination& destination, const VLogEvent& event,
                           bool withDateAndTime);

// The lines that a W3C file begins with.
std::wstring FormatW3CHeader();
