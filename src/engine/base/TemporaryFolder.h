// A new folder that is deleted with this object. For tests, benchmarks and programs that should leave no files.
#pragma once

#include "Files.h"
#include "Guid.h"

namespace plom {

class TemporaryFolder {
 public:
  TemporaryFolder() : Path(std::filesystem::temp_directory_path() / ("plom-" + Guid::New().Text())) {
    std::filesystem::create_directories(Path);
  }
  ~TemporaryFolder() {
    std::error_code ignoredError;
    std::filesystem::remove_all(Path, ignoredError);
  }
  TemporaryFolder(const TemporaryFolder&) = delete;
  TemporaryFolder& operator=(const TemporaryFolder&) = delete;

  std::filesystem::path operator/(const std::filesystem::path& name) const { return Path / name; }
  std::filesystem::path Write(const std::filesystem::path& name, std::string_view content) const {
    ReplaceFile(Path / name, content);
    return Path / name;
  }

  const std::filesystem::path Path;
};

}  // namespace plom
