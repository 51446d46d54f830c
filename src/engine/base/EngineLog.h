// The log that everything in the process writes to, from any thread.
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
  std::string Text;   // of an exception: "Type: message"
  std::string Stack;  // where it was written or thrown, as far as known
  UtcTime Time;
};

void WriteLog(LogKind kind, std::string_view text);
// Type, message and the chain of nested exceptions.
void WriteException(std::exception_ptr exception);
void WriteException(const std::exception& exception);

// The listener is called on the writing thread, in order of registration, until the token is gone. What it writes to
// the log itself reaches the console only, and so does the report of its own failure. Once the token is gone it is not
// being called on any other thread either.
[[nodiscard]] Subscription ListenToLog(std::function<void(const LogEntry&)> listener);

// Where entries go besides the listeners; standard error unless told otherwise.
void SetConsoleLog(bool enabled);

// "Type: message" of an exception, with its causes behind it.
std::string DescribeException(std::exception_ptr exception);

}  // namespace plom
