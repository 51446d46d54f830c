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

  // Writes the entry to the file. If that fails, throws an exception and keeps the entry in memory. In the next second,
  // calls only store their entries in memory. The first later call tries to write the newest 1000 entries.
  void Log(std::string_view message, LogLevel level) override;

 private:
  void WritePendingLines();

  const std::filesystem::path _folder;
  const LogContext _logContext;
  std::mutex _mutex;
  std::deque<std::string> _pendingLines;
  double _retryAt = 0;  // monotonic seconds; 0 after a success
};

}  // namespace plom
