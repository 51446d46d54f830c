// Keeps the options as one JSON file.
#pragma once

#include <filesystem>
#include <string>

#include "IApplicationOptionsStore.h"

namespace plom {

class ApplicationOptionsFileStore : public IApplicationOptionsStore {
 public:
  static constexpr const char* FILE_NAME = "options.json";  // in the phone's data folder

  ApplicationOptionsFileStore(std::filesystem::path configPath, std::string configName);  // folder and file name

  void Save(const ApplicationOptionsDto& options) override;
  // A file that holds something else is moved aside, under its name with ".broken" behind it.
  std::optional<ApplicationOptionsDto> Load() override;

 private:
  std::filesystem::path _configPath;
  std::string _configName;
};

}  // namespace plom
