#pragma once

#include "httpsd/forms/PostProcessor_Action.h"
#include "httpsd/methods/MoveProcessor.h"

// An action that has a WebDAV method do its work, on the field "path", and give the answer.
class PostProcessor_FileAction : public PostProcessor_Action {
 public:
  void End() override;

 protected:
  PostProcessor_FileAction(const FormRequest& request, const char* name, uint32_t pathMissing,
                           ProcessorPointer method);

  virtual void Run(const std::string& path, HttpData& data);

  const FormFieldMap& fields_;
  const ProcessorPointer method_;

 private:
  void ProcessData(HttpData& data) final;

  const uint32_t pathMissing_;
};

class PostProcessor_CreateDir final : public PostProcessor_FileAction {
 public:
  explicit PostProcessor_CreateDir(const FormRequest& request);
};

class PostProcessor_Delete final : public PostProcessor_FileAction {
 public:
  explicit PostProcessor_Delete(const FormRequest& request);
};

// To "new_name" in the same directory. It replaces nothing.
class PostProcessor_Rename final : public PostProcessor_FileAction {
 public:
  explicit PostProcessor_Rename(const FormRequest& request);

 private:
  void Run(const std::string& path, HttpData& data) override;
};
