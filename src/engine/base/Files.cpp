#include "Files.h"

#include <fcntl.h>
#include <unistd.h>

#include <cerrno>
#include <cstdio>
#include <cstring>
#include <system_error>

namespace plom {
namespace {

[[noreturn]] void ThrowSystemError(const char* problem, const std::filesystem::path& path) {
  throw std::runtime_error(std::string(problem) + " " + path.string() + ": " + std::strerror(errno) + ".");
}

class File {
 public:
  File(const std::filesystem::path& path, int flags, Readers readers = Readers::All)
      : _path(path), _fileDescriptor(open(path.c_str(), flags | O_CLOEXEC, readers == Readers::All ? 0644 : 0600)) {
    if (_fileDescriptor < 0) ThrowSystemError("Cannot open", path);
  }
  ~File() { close(_fileDescriptor); }
  File(const File&) = delete;

  std::string Read() const {
    std::string content;
    constexpr std::size_t CHUNK_BYTES = 1 << 16;
    while (true) {
      const std::size_t sizeBeforeChunk = content.size();
      content.resize(sizeBeforeChunk + CHUNK_BYTES);
      const ssize_t readByteCount = read(_fileDescriptor, content.data() + sizeBeforeChunk, CHUNK_BYTES);
      if (readByteCount < 0) ThrowSystemError("Cannot read", _path);
      content.resize(sizeBeforeChunk + static_cast<std::size_t>(readByteCount));
      if (readByteCount == 0) return content;
    }
  }

  void Write(std::string_view content) const {
    while (!content.empty()) {
      const ssize_t writtenByteCount = write(_fileDescriptor, content.data(), content.size());
      if (writtenByteCount < 0) ThrowSystemError("Cannot write", _path);
      content.remove_prefix(static_cast<std::size_t>(writtenByteCount));
    }
  }

  // Appends the content. After an error, removes the written part, because the next line would be appended to it.
  void Append(std::string_view content) const {
    const off_t sizeBeforeAppend = lseek(_fileDescriptor, 0, SEEK_END);
    try {
      Write(content);
    } catch (...) {
      std::error_code ignoredError;  // of resize_file(); the exception of Write() matters more
      if (sizeBeforeAppend >= 0)
        std::filesystem::resize_file(_path, static_cast<std::uintmax_t>(sizeBeforeAppend), ignoredError);
      throw;
    }
  }

  void Flush() const {
    if (fsync(_fileDescriptor) != 0) ThrowSystemError("Cannot write", _path);
  }

 private:
  std::filesystem::path _path;
  int _fileDescriptor;
};

}  // namespace

std::string ReadFile(const std::filesystem::path& path) { return File(path, O_RDONLY).Read(); }

void ReplaceFile(const std::filesystem::path& path, std::string_view content, Readers readers) {
  std::filesystem::path temporaryPath = path;
  temporaryPath += ".new";
  try {
    {
      const File file(temporaryPath, O_WRONLY | O_CREAT | O_TRUNC, readers);
      file.Write(content);
      file.Flush();
    }
    if (std::rename(temporaryPath.c_str(), path.c_str()) != 0) ThrowSystemError("Cannot replace", path);
  } catch (...) {
    std::error_code ignoredError;
    // Removes the temporary file, because the disk may be full.
    std::filesystem::remove(temporaryPath, ignoredError);
    throw;
  }
}

void AppendToFile(const std::filesystem::path& path, std::string_view content) {
  File(path, O_WRONLY | O_CREAT | O_APPEND).Append(content);
}

bool IsPlainFileName(std::string_view name) {
  return !name.empty() && name != "." && name != ".." && name.find_first_of("/\\:") == std::string_view::npos &&
         name.find('\0') == std::string_view::npos;
}

}  // namespace plom
