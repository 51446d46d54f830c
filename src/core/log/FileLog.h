// Appends log entries to one file per day, such as "31-12-2024.txt" (UTC). Any thread may use it.
#pragma once

#include <deque>
#include <filesystem>
#include <mutex>

#include "LogMessage.h"

namespace plom {

class FileLog : public IExternalLog {
 public:
  FileLog(std::filesystem::path outputPath, LogContext context);
  ~FileLog() override;  // tries to write the pending lines

  // Writes the entry before it returns. If that fails, it throws, and the newest 1,000 lines stay pending. The first
  // call at least one second later tries to write them again.
  void Log(std::string_view message, LogLevel level) override;

 private:
  void WritePending();

  const std::filesystem::path _outputPath;
  const LogContext _context;
  std::mutex _mutex;
  std::deque<std::string> _pendingLines;
  double _retryAt = 0;  // monotonic seconds
};

}  // namespace plom
