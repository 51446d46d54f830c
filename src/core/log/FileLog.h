// Appends each line to the file of its day, "31-12-2024.txt" in UTC. Any thread.
#pragma once

#include <deque>
#include <filesystem>
#include <mutex>

#include "LogMessage.h"

namespace plom {

class FileLog : public IExternalLog {
 public:
  FileLog(std::filesystem::path outputPath, LogContext context);
  ~FileLog() override;  // tries once more to write what is pending

  // On disk when it returns. A failure reaches the caller; the newest 1,000 lines wait and are tried again with the
  // first line that comes a second later.
  void Log(std::string_view message, LogLevel level) override;

 private:
  void WritePending();

  const std::filesystem::path _outputPath;
  const LogContext _context;
  std::mutex _mutex;
  std::deque<std::string> _pending;  // finished lines
  double _retryAt = 0;               // monotonic seconds
};

}  // namespace plom
