/*
 * Collects formatted entries in a queue and appends the whole queue to the current day's file.
 * Logging holds one lock throughout, so entries from several threads stay in order. The queue is
 * emptied only after a successful write, and beyond its limit the oldest entries are dropped.
 */
#include "FileLog.h"

#include "Clock.h"
#include "Files.h"
#include "ThrowIfEmpty.h"

namespace plom {
namespace {

constexpr std::size_t MAX_PENDING_LINES = 1000;
constexpr double RETRY_DELAY_SECONDS = 1;

}  // namespace

FileLog::FileLog(std::filesystem::path outputPath, LogContext context)
    : _folder(std::move(outputPath)), _logContext(std::move(context)) {
  ThrowIfEmpty(_folder, "outputPath");
}

FileLog::~FileLog() {
  try {
    // Does not wait for the retry time, because this is the last chance to write.
    WritePendingLines();
  } catch (const std::exception&) {
    // The failure cannot be logged, because the log itself has failed.
  }
}

void FileLog::Log(std::string_view message, LogLevel level) {
  const std::lock_guard lock(_mutex);
  _pendingLines.push_back(LogMessage(message, level, _logContext).ToFileLine() + "\n");
  if (_pendingLines.size() > MAX_PENDING_LINES) _pendingLines.pop_front();
  if (CurrentClock().MonotonicSeconds() >= _retryAt) WritePendingLines();
}

void FileLog::WritePendingLines() {
  if (_pendingLines.empty()) return;
  // Set before the write, so that the delay already applies if the write throws an exception. A
  // success resets it.
  _retryAt = CurrentClock().MonotonicSeconds() + RETRY_DELAY_SECONDS;
  std::string lines;
  for (const std::string& line : _pendingLines) lines += line;
  AppendToFile(_folder / FormatTime(CurrentClock().UtcNow(), "dd-MM-yyyy'.txt'"), lines);
  _pendingLines.clear();
  _retryAt = 0;
}

}  // namespace plom
