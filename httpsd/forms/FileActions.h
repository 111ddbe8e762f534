#pragma once

#include "httpsd/forms/PostAction.h"
#include "httpsd/methods/MoveProcessor.h"

// An action that has a WebDAV method do its work, on the field "path", and give the answer.
class FileAction : public PostAction {
 public:
  void End() override;

 protected:
  FileAction(const FormRequest& request, const char* name, uint32_t pathMissing,
             ProcessorPointer method);

  virtual void Run(const std::string& path, HttpData& data);

  const FormFieldMap& fields_;
  const ProcessorPointer method_;

 private:
  void ProcessData(HttpData& data) final;

  const uint32_t pathMissing_;
};

class CreateDirAction final : public FileAction {
 public:
  explicit CreateDirAction(const FormRequest& request);
};

class DeleteAction final : public FileAction {
 public:
  explicit DeleteAction(const FormRequest& request);
};

// To "new_name" in the same directory. It replaces nothing.
class RenameAction final : public FileAction {
 public:
  explicit RenameAction(const FormRequest& request);

 private:
  void Run(const std::string& path, HttpData& data) override;
};
