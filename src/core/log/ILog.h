// A named logger.
#pragma once

#include <exception>
#include <memory>
#include <string>
#include <string_view>

#include "Describe.h"

namespace plom {

class ILog {
 public:
  virtual ~ILog() = default;

  virtual void LogTrace(std::string_view message) = 0;  // only if tracing is enabled
  virtual void LogInfo(std::string_view message) = 0;
  virtual void LogWarning(std::string_view message) = 0;
  virtual void LogError(std::string_view message) = 0;
  virtual void LogException(std::exception_ptr exception) = 0;
  virtual bool IsTraceEnabled() const = 0;

  template <class... Arguments>
  void LogTraceFormat(std::string_view format, const Arguments&... arguments) {
    if (IsTraceEnabled()) LogTrace(Format(format, arguments...));
  }
  template <class... Arguments>
  void LogInfoFormat(std::string_view format, const Arguments&... arguments) {
    LogInfo(Format(format, arguments...));
  }
  template <class... Arguments>
  void LogWarningFormat(std::string_view format, const Arguments&... arguments) {
    LogWarning(Format(format, arguments...));
  }
  template <class... Arguments>
  void LogErrorFormat(std::string_view format, const Arguments&... arguments) {
    LogError(Format(format, arguments...));
  }
};

using LogPtr = std::shared_ptr<ILog>;

class ILogFactory {
 public:
  virtual ~ILogFactory() = default;
  virtual LogPtr GetLogger(std::string_view name) = 0;
};

// Levels of the entries in external logs.
enum class LogLevel { Warn, Info, Error };
PLOM_DESCRIBE_ENUM(LogLevel, Warn, Info, Error)

// A log outside the engine, such as a file or a server. Any thread may use it.
class IExternalLog {
 public:
  virtual ~IExternalLog() = default;
  virtual void Log(std::string_view message, LogLevel level) = 0;
};

}  // namespace plom
