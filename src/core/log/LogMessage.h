// A line of the log with where it comes from, as the file and the remote log keep it.
#pragma once

#include "ILog.h"
#include "Json.h"

namespace plom {

// The same for every line of a run. What is absent prints as nothing and travels as null.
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
  LogMessage(std::string_view message, LogLevel level, const LogContext& context);  // of this moment

  std::string Line() const;  // for people, without a line feed
};
PLOM_DESCRIBE(LogMessage, Date, Project, Level, Message, AppVersion, DeviceType, DeviceId, DeviceName, DeviceInfo,
              SessionId)

}  // namespace plom
