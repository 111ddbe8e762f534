#include "httpsd/forms/FileActions.h"

#include "Library/VUtils/system/Paths.h"
#include "httpsd/forms/FormMessages.h"
#include "httpsd/methods/DeleteProcessor.h"
#include "httpsd/methods/MkcolProcessor.h"
#include "httpsd/text/UrlText.h"

FileAction::FileAction(const FormRequest& request, const char* name, uint32_t missingPathMessage,
                       ProcessorPointer method)
    : PostAction(request.sink, name),
      fields_(request.fields),
      method_(std::move(method)),
      missingPathMessage_(missingPathMessage) {}

void FileAction::End() {
  method_->End();
  PostAction::End();
}

void FileAction::ProcessData(HttpData& data) {
  const std::string* const path = RequireField(fields_, "path", missingPathMessage_);
  if (path) Run(*path, data);
}

void FileAction::Run(const std::string& path, HttpData& data) {
  method_->ProcessAuthorized(path, data);
}

CreateDirAction::CreateDirAction(const FormRequest& request)
    : FileAction(request, "create directory", msg::FormDirectoryMissing,
                 MakeObject<MkcolProcessor>(request.sink, MkcolProcessor::Body::Ignored)) {}

DeleteAction::DeleteAction(const FormRequest& request)
    : FileAction(request, "delete", msg::FormPathToDeleteMissing,
                 MakeObject<DeleteProcessor>(request.sink)) {}

RenameAction::RenameAction(const FormRequest& request)
    : FileAction(request, "rename", msg::FormOldPathMissing,
                 MakeObject<MoveProcessor>(request.sink)) {}

void RenameAction::Run(const std::string& path, HttpData& data) {
  const std::string* const name = RequireField(fields_, "new_name", msg::FormNewNameMissing);
  if (!name) return;
  const std::string destination = JoinPath(VGetDirectoryPart(path), *name);
  if (!IsPathValid(path) || !IsPathValid(destination)) {
    return ReportMalformedRequest(MakeMessage(msg::RequestPathInvalid));
  }
  if (destination == path) return SendEmptyResponse(http_status::kOk);
  static_cast<MoveProcessor&>(*method_).SetRename(destination);
  FileAction::Run(path, data);
}
