// Files read and written whole.
#pragma once

#include <filesystem>
#include <string>
#include <string_view>

namespace plom {

// Errors are std::runtime_error with the path and the system's reason.
std::string ReadFile(const std::filesystem::path& path);
enum class Readers { All, Owner };
// Writes beside the file, then renames: a reader sees the old or the new content, never a part.
void ReplaceFile(const std::filesystem::path& path, std::string_view content, Readers readers = Readers::All);
void AppendToFile(const std::filesystem::path& path, std::string_view content);

// True for a name that stays in its folder: no separator, no "..", not empty.
bool IsPlainFileName(std::string_view name);

}  // namespace plom
