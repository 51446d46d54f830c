#include "FileLog.h"

#include "Clock.h"
#include "ExpectGiven.h"
#include "Files.h"

namespace plom {

FileLog::FileLog(std::filesystem::path outputPath, LogContext context)
    : _outputPath(std::move(outputPath)), _context(std::move(context)) {
  ExpectGiven(_outputPath, "outputPath");
}

FileLog::~FileLog() {
  try {
    WritePending();
  } catch (const std::exception&) {
    // Nobody is left to tell: the log itself is what fails.
  }
}

void FileLog::Log(std::string_view message, LogLevel level) {
  const std::lock_guard lock(_mutex);
  _pending.emplace_back(message, level, _context);
  WritePending();
}

void FileLog::WritePending() {
  if (_pending.empty()) return;
  std::string lines;
  for (const LogMessage& message : _pending) lines += message.Line() + "\n";
  AppendToFile(_outputPath / FormatTime(CurrentClock().UtcNow(), "dd-MM-yyyy'.txt'"), lines);
  _pending.clear();
}

}  // namespace plom
