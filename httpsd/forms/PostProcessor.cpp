#include "httpsd/forms/PostProcessor.h"

#include "httpsd/forms/FileActions.h"
#include "httpsd/forms/FormMessages.h"
#include "httpsd/forms/LoginActions.h"
#include "httpsd/forms/UploadAction.h"

static constexpr char kMalformedFormTitle[] = "The request was malformed.";

template <class Action>
static ProcessorPointer Create(const FormRequest& request) {
  return MakeObject<Action>(request);
}

static constexpr struct {
  const char* name;
  ProcessorPointer (*create)(const FormRequest&);
} kActions[] = {
    {"login", Create<LoginAction>},        {"logout", Create<LogoutAction>},
    {"auth-info", Create<AuthInfoAction>}, {"create_dir", Create<CreateDirAction>},
    {"delete", Create<DeleteAction>},      {"rename", Create<RenameAction>},
};

void PostProcessor::End() {
  if (action_) action_->End();
  RequestProcessor::End();
}

// Forms from pages of other sites are refused: if a page lies on a neighbouring host, or on another
// port of this one, browsers send the user's cookie along with its form.
void PostProcessor::ProcessData(HttpData& data) {
  if (sink_.GetRequestHeaders().IsFromOtherSite()) {
    return sink_.LogAndSendError(MakeMessage(msg::PostFromOtherSite), "Forbidden");
  }
  if (!action_) ChooseAction(data);
  if (action_) action_->Process(path_, data);
}

void PostProcessor::ChooseAction(HttpData& data) {
  const std::string* const field = sink_.GetRequestHeaders().Find("Content-Type");
  const std::string_view type = field ? std::string_view(*field) : "";
  if (Str::StartsWithNoCase(type, "multipart/form-data;")) return StartUpload(data);
  if (type.starts_with("application/x-www-form-urlencoded; charset=UTF-8")) {
    return DispatchFormRequest(data);
  }
  Refuse(MakeMessage(msg::PostContentTypeUnexpected, type), kMalformedFormTitle);
}

void PostProcessor::StartUpload(HttpData& data) {
  const std::string boundary =
      sink_.GetRequestHeaders().GetHeaderParameter("Content-Type", "boundary").value_or("");
  if (boundary.empty()) return RefuseAsMalformed(MakeMessage(msg::PostHasNoBoundary));
  if (!data.HasBody()) return RefuseAsMalformed(MakeMessage(msg::PostHasNoBody));
  sink_.Log(topic::kDebug, msg::PostRequestType, "upload");
  action_ = MakeObject<UploadAction>(sink_, boundary);
}

void PostProcessor::DispatchFormRequest(HttpData& data) {
  if (!data.HasBody()) return RefuseAsMalformed(MakeMessage(msg::PostHasNoBody));
  SendContinue(data);
  std::optional<std::string> body = data.ReadBody();
  if (!body) return;
  if (body->empty()) return RefuseAsMalformed(MakeMessage(msg::PostHasNoFields, *body));

  const std::string* const name = fields_.emplace(std::move(*body)).Find("request");
  if (!name) return RefuseAsMalformed(MakeMessage(msg::PostHasNoAction));
  sink_.Log(topic::kDebug, msg::PostRequestType, *name);
  for (const auto& action : kActions) {
    if (!Str::EqualsNoCase(*name, action.name)) continue;
    action_ = action.create({sink_, login_, *fields_});
    return;
  }
  Refuse(MakeMessage(msg::PostUnsupported, *name), "Unsupported POST request");
}

void PostProcessor::RefuseAsMalformed(const IReportMessageParams& cause) {
  Refuse(MakeMessage(msg::PostMalformed, cause), kMalformedFormTitle);
}

// A client that isn't authorized is told only that, and not what is wrong with its form.
void PostProcessor::Refuse(const VReportMessageParams& message, const char* title) {
  sink_.ValidateAuthorization(
      [self = VUnknownPointer<PostProcessor>::Retain(this), message, title](bool isAuthorized) {
        if (isAuthorized) self->sink_.LogAndSendError(message, title);
      });
}
