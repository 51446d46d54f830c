#include "LogMessage.h"

#include "Clock.h"

namespace plom {

LogMessage::LogMessage(std::string_view message, LogLevel level, const LogContext& context)
    : LogContext(context), Date(CurrentClock().UtcNow()), Level(ToText(level)), Message(message) {}

std::string LogMessage::ToFileLine() const {
  return Format("Date: {0:yyyy-MM-ddTHH:mm:ss.fffZ}, Project: {1}, Level: {2},  Message: {3}, ", Date, Project, Level,
                Message) +
         Format("DeviceType: {0}, DeviceId: {1}, DeviceName: {2}, AppVersion: {3},SessionId: {4}, DeviceInfo: {5}",
                DeviceType, DeviceId, DeviceName, AppVersion, SessionId, DeviceInfo);
}

}  // namespace plom
