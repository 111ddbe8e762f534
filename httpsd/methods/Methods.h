#pragma once

#include "httpsd/methods/RequestProcessor.h"

class KovelConfig;

// The configuration can switch off PUT, DELETE, HEAD and OPTIONS. All others are always on, also
// unknown ones.
bool IsMethodEnabled(std::string_view method, const KovelConfig& config);

// Null for an unknown method, and for POST, which httpsd/forms handles.
ProcessorPointer CreateRequestProcessor(std::string_view method, IRequestProcessorSink& sink);

// Both make the header "Allow". The first lists all methods that are switched on, the second only
// those that the user may also apply to the path.
std::string ListEnabledMethods(const KovelConfig& config);
std::string ListAllowedMethods(const KovelConfig& config, VirtualFileSystem& files,
                               std::string_view path);
