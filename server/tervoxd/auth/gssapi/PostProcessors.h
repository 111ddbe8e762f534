#pragma once

#include <memory>

#include "Library/VUtils/gssapi/VGssapiUserContext.h"
#include "server/interfaces/IClientSession.h"

// GSSAPI proves a name. Whose account that name may use is for each mechanism to say, so only
// mechanisms with a post-processor log anybody in.
class IPostProcessor {
 public:
  virtual ~IPostProcessor() = default;
  // Whether the peer of the complete context may log in as this user.
  virtual bool Process(IUser& user, VGssapiUserContext& context) = 0;
};

using PostProcessorPointer = std::unique_ptr<IPostProcessor>;
using PostProcessorFactory = PostProcessorPointer (*)(IClientSession& session);

// Filled while the daemon starts. Mechanisms are object identifiers as dotted text.
void RegisterPostProcessor(const VString& mechanism, PostProcessorFactory factory);
PostProcessorFactory FindPostProcessor(const VString& mechanism);  // or null
