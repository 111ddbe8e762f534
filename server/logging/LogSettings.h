#pragma once

#include "Library/VUtils/log/VReportMessageDestination.h"
#include "config/KovelConfig.h"

// Topics appear in log lines under names of one width.
void AddPaddedTopic(VReportMessageDestination& destination, int32_t topic, const wchar_t* name);

// Makes a destination write what the configuration's "Log Topic ..." options switch on, the topics
// of this daemon included.
void ApplyLogSettings(VReportMessageDestination& destination, const KovelConfig& config);
// The same for everything that reports go to, with the configuration in force.
void ApplyLogSettings();
