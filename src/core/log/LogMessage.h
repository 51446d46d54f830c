// A log entry with its context, for the log file and the remote log.
#pragma once

#include "ILog.h"
#include "Json.h"

namespace plom {

// Properties that are the same for all log entries of a run. Missing values are empty in the file, and null in JSON.
struct LogContext {
  std::optional<std::string> Project;
  std::optional<std::string> AppVersion;
  std::optional<std::string> DeviceType;
  std::optional<std::string> DeviceId;
  std::optional<std::string> DeviceName;
  std::optional<std::string> DeviceInfo;
  std::optional<std::string> SessionId;
};

struct LogMessage : LogContext {
  UtcTime Date{};
  std::string Level;
  std::string Message;

  LogMessage() = default;
  LogMessage(std::string_view message, LogLevel level, const LogContext& context);  // with the current time

  std::string ToFileLine() const;  // without a line feed
};
PLOM_DESCRIBE(LogMessage, Date, Project, Level, Message, AppVersion, DeviceType, DeviceId, DeviceName, DeviceInfo,
              SessionId)

}  // namespace plom
