#pragma once

#include "httpsd/forms/PostAction.h"
#include "httpsd/methods/MoveProcessor.h"

// An action that a WebDAV method carries out and answers. The field "path" names the file.
class FileAction : public PostAction {
 public:
  void End() override;

 protected:
  FileAction(const FormRequest& request, const char* name, uint32_t missingPathMessage,
             ProcessorPointer method);

  virtual void Run(const std::string& path, HttpData& data);

  const FormFieldMap& fields_;
  const ProcessorPointer method_;

 private:
  void ProcessData(HttpData& data) final;

  const uint32_t missingPathMessage_;
};

class CreateDirAction final : public FileAction {
 public:
  explicit CreateDirAction(const FormRequest& request);
};

class DeleteAction final : public FileAction {
 public:
  explicit DeleteAction(const FormRequest& request);
};

// Renames to the field "new_name", in the same directory. Never replaces another file.
class RenameAction final : public FileAction {
 public:
  explicit RenameAction(const FormRequest& request);

 private:
  void Run(const std::string& path, HttpData& data) override;
};
