#pragma once

#include "Library/VUtils/log/VReportMessageDestination.h"
#include "config/KovelConfig.h"

// Pads the name with blanks, so that the names of all topics have the same width in log lines.
void AddPaddedTopic(VReportMessageDestination& destination, int32_t topic, const wchar_t* name);

// Makes a destination write what the configuration's "Log Topic ..." options switch on, the topics
// of this daemon included.
void ApplyLogSettings(VReportMessageDestination& destination, const KovelConfig& config);
// Does the same for all destinations of this process, with the server's configuration.
void ApplyLogSettings();
