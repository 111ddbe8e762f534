#pragma once

#include "httpsd/methods/RequestProcessor.h"

class KovelConfig;

// The configuration can switch off PUT, DELETE, HEAD and OPTIONS. All others are always on.
bool IsMethodEnabled(std::string_view method, const KovelConfig& config);

// Null for an unknown method, and for POST, which httpsd/forms handles.
ProcessorPointer CreateRequestProcessor(std::string_view method, IRequestProcessorSink& sink);

// The methods for "Allow": those that are switched on, and those of them that the user may apply to
// a path.
std::string ListEnabledMethods(const KovelConfig& config);
std::string ListAllowedMethods(const KovelConfig& config, VirtualFileSystem& files,
                               std::string_view path);
