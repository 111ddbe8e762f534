#pragma once

#include "ssh/client/IAuthenticatorUI.h"
#include "ssh/gssapi/IGssapiControl.h"

namespace SSH2 {

class IGssapiUI : public IMethodUI, public IGssapiControl {
 public:
  // Whether to use the deprecated method "gssapi" if the server lacks "gssapi-with-mic".
  virtual bool AllowGssapiWithoutMic() = 0;
  virtual void OnReady(IAuthenticator* method) = 0;  // a mechanism might work; answered with Begin
  // Usually answered with NextMethod.
  virtual void OnFailed(const VReportMessageParams& status, IAuthenticator* method) = 0;
};

}  // namespace SSH2
