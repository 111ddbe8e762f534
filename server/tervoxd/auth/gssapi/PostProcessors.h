#pragma once

#include <memory>

#include "Library/VUtils/gssapi/VGssapiUserContext.h"
#include "server/interfaces/IClientSession.h"

// GSSAPI proves the client's name. A mechanism's post-processor decides which accounts that name
// may use. Mechanisms without one can't log in.
class IPostProcessor {
 public:
  virtual ~IPostProcessor() = default;
  // Whether the peer of the complete context may log in as this user.
  virtual bool Process(IUser& user, VGssapiUserContext& context) = 0;
};

using PostProcessorPointer = std::unique_ptr<IPostProcessor>;
using PostProcessorFactory = PostProcessorPointer (*)(IClientSession& session);

// Called while the daemon starts. Mechanisms are object identifiers as dotted text.
void RegisterPostProcessor(const VString& mechanism, PostProcessorFactory factory);
PostProcessorFactory FindPostProcessor(const VString& mechanism);  // or null
