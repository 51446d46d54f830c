#include "Files.h"

#include <fcntl.h>
#include <unistd.h>

#include <cerrno>
#include <cstdio>
#include <cstring>
#include <system_error>

namespace plom {
namespace {

[[noreturn]] void Fail(const char* problem, const std::filesystem::path& path) {
  throw std::runtime_error(std::string(problem) + " " + path.string() + ": " + std::strerror(errno) + ".");
}

class File {
 public:
  File(const std::filesystem::path& path, int flags, Readers readers = Readers::All)
      : _path(path), _handle(open(path.c_str(), flags | O_CLOEXEC, readers == Readers::All ? 0644 : 0600)) {
    if (_handle < 0) Fail("Cannot open", path);
  }
  ~File() { close(_handle); }
  File(const File&) = delete;

  std::string Read() const {
    std::string content;
    constexpr std::size_t CHUNK = 1 << 16;
    while (true) {
      const std::size_t size = content.size();
      content.resize(size + CHUNK);
      const ssize_t count = read(_handle, content.data() + size, CHUNK);
      if (count < 0) Fail("Cannot read", _path);
      content.resize(size + static_cast<std::size_t>(count));
      if (count == 0) return content;
    }
  }

  void Write(std::string_view content) const {
    while (!content.empty()) {
      const ssize_t count = write(_handle, content.data(), content.size());
      if (count < 0) Fail("Cannot write", _path);
      content.remove_prefix(static_cast<std::size_t>(count));
    }
  }

  // Appends the complete text or nothing: after an incomplete line, the next one would be damaged, too.
  void Append(std::string_view content) const {
    const off_t end = lseek(_handle, 0, SEEK_END);
    try {
      Write(content);
    } catch (...) {
      std::error_code ignored;  // not reported, as the exception of Write() matters more
      if (end >= 0) std::filesystem::resize_file(_path, static_cast<std::uintmax_t>(end), ignored);
      throw;
    }
  }

  void Flush() const {
    if (fsync(_handle) != 0) Fail("Cannot write", _path);
  }

 private:
  std::filesystem::path _path;
  int _handle;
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
    if (std::rename(temporaryPath.c_str(), path.c_str()) != 0) Fail("Cannot replace", path);
  } catch (...) {
    std::error_code ignored;
    std::filesystem::remove(temporaryPath, ignored);  // frees the space of the incomplete file, as the disk may be full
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
