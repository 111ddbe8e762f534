#pragma once

#include "ssh/client/IAuthenticatorUI.h"
#include "ssh/gssapi/IGssapiControl.h"

namespace SSH2 {

class IGssapiUI : public IMethodUI, public IGssapiControl {
 public:
  // Whether to log in to servers that offer nothing but the deprecated method.
  virtual bool AllowGssapiWithoutMic() = 0;
  virtual void OnReady(IAuthenticator* method) = 0;  // a mechanism might work; answered with Begin
  // Usually answered with NextMethod.
  virtual void OnFailed(const VReportMessageParams& status, IAuthenticator* method) = 0;
};

}  // namespace SSH2
