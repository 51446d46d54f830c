#include "FileLog.h"

#include "Clock.h"
#include "Files.h"
#include "ThrowIfEmpty.h"

namespace plom {
namespace {

constexpr std::size_t MAXIMUM_PENDING = 1000;
constexpr double RETRY_SECONDS = 1;

}  // namespace

FileLog::FileLog(std::filesystem::path outputPath, LogContext context)
    : _outputPath(std::move(outputPath)), _context(std::move(context)) {
  ThrowIfEmpty(_outputPath, "outputPath");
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
  _pending.push_back(LogMessage(message, level, _context).Line() + "\n");
  if (_pending.size() > MAXIMUM_PENDING) _pending.pop_front();
  if (CurrentClock().MonotonicSeconds() >= _retryAt) WritePending();
}

void FileLog::WritePending() {
  if (_pending.empty()) return;
  _retryAt = CurrentClock().MonotonicSeconds() + RETRY_SECONDS;
  std::string lines;
  for (const std::string& line : _pending) lines += line;
  AppendToFile(_outputPath / FormatTime(CurrentClock().UtcNow(), "dd-MM-yyyy'.txt'"), lines);
  _pending.clear();
  _retryAt = 0;
}

}  // namespace plom
