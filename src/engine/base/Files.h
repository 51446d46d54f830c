// Reads and writes complete files.
#pragma once

#include <filesystem>
#include <string>
#include <string_view>

namespace plom {

// Reading and writing throw std::runtime_error with the path and the system's error text.
std::string ReadFile(const std::filesystem::path& path);
enum class Readers { All, Owner };  // the system's users that may read a file
// Writes a temporary file and renames it, so that the path never leads to an incomplete file.
void ReplaceFile(const std::filesystem::path& path, std::string_view content, Readers readers = Readers::All);
void AppendToFile(const std::filesystem::path& path, std::string_view content);

// True for a name without a path: not empty, no separators, and neither "." nor "..".
bool IsPlainFileName(std::string_view name);

}  // namespace plom
