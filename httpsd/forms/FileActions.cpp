#include "httpsd/forms/FileActions.h"

#include "Library/VUtils/system/Paths.h"
#include "httpsd/forms/FormMessages.h"
#include "httpsd/methods/DeleteProcessor.h"
#include "httpsd/methods/MkcolProcessor.h"
#include "httpsd/text/UrlText.h"

PostProcessor_FileAction::PostProcessor_FileAction(const FormRequest& request, const char* name,
                                                   uint32_t pathMissing, ProcessorPointer method)
    : PostProcessor_Action(request.sink, name),
      fields_(request.fields),
      method_(std::move(method)),
      pathMissing_(pathMissing) {}

void PostProcessor_FileAction::End() {
  method_->End();
  PostProcessor_Action::End();
}

void PostProcessor_FileAction::ProcessData(HttpData& data) {
  if (const std::string* const path = RequireField(fields_, "path", pathMissing_)) Run(*path, data);
}

void PostProcessor_FileAction::Run(const std::string& path, HttpData& data) {
  method_->ProcessAuthorized(path, data);
}

PostProcessor_CreateDir::PostProcessor_CreateDir(const FormRequest& request)
    : PostProcessor_FileAction(
          request, "create directory", msg::FormDirectoryMissing,
          MakeObject<MkcolProcessor>(request.sink, MkcolProcessor::Body::Ignored)) {}

PostProcessor_Delete::PostProcessor_Delete(const FormRequest& request)
    : PostProcessor_FileAction(request, "delete", msg::FormPathToDeleteMissing,
                               MakeObject<DeleteProcessor>(request.sink)) {}

PostProcessor_Rename::PostProcessor_Rename(const FormRequest& request)
    : PostProcessor_FileAction(request, "rename", msg::FormOldPathMissing,
                               MakeObject<MoveProcessor>(request.sink)) {}

void PostProcessor_Rename::Run(const std::string& path, HttpData& data) {
  const std::string* const name = RequireField(fields_, "new_name", msg::FormNewNameMissing);
  if (!name) return;
  const std::string destination = JoinPath(VGetDirectoryPart(path), *name);
  if (!IsPathValid(path) || !IsPathValid(destination)) {
    return ReportMalformedRequest(MakeMessage(msg::RequestPathInvalid));
  }
  if (destination == path) return SendEmptyResponse(http_status::kOk);
  static_cast<MoveProcessor&>(*method_).SetRename(destination);
  PostProcessor_FileAction::Run(path, data);
}
