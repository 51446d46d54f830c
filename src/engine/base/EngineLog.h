// The log of the process. Any thread may write to it.
#pragma once

#include <exception>
#include <functional>
#include <string>
#include <string_view>

#include "DateTime.h"
#include "Event.h"

namespace plom {

enum class LogKind { Info, Warning, Error, Exception, Assert };

struct LogEntry {
  LogKind Kind;
  std::string Text;   // for an exception "Type: message"
  std::string Stack;  // functions that led to this entry, one in each line; empty for Info and Warning
  UtcTime Time;
};

void WriteLog(LogKind kind, std::string_view text);
// Logs the type and message of the exception and of those nested in it.
void WriteException(std::exception_ptr exception);
void WriteException(const std::exception& exception);

// Calls the listener for each new entry until the returned subscription is released.
// - Listeners are called in order of registration, on the thread that writes the entry.
// - The exceptions of a listener, and entries that a listener writes, appear only on the console.
// - Releasing the subscription waits for running calls on other threads, except if it is released by a listener.
[[nodiscard]] Subscription ListenToLog(std::function<void(const LogEntry&)> listener);

// Enables or disables the output to standard error. It is enabled by default.
void SetConsoleLogEnabled(bool enabled);

// Returns "Type: message", and "Caused by …" for each nested exception.
std::string DescribeException(std::exception_ptr exception);

}  // namespace plom
