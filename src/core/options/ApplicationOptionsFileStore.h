// Stores the options in a JSON file.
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
  // If the file does not contain valid options, its name gets the suffix ".broken", and BrokenOptions is thrown.
  std::optional<ApplicationOptionsDto> Load() override;

 private:
  std::filesystem::path _configPath;
  std::string _configName;
};

}  // namespace plom
