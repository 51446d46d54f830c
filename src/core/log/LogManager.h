// Creates loggers, with the factory that was set at start.
#pragma once

#include <string_view>
#include <typeinfo>

#include "ILog.h"

namespace plom {

class LogManager {
 public:
  // Call SetFactory() only once, before the first GetLogger(): loggers that were created earlier never write anything.
  static void SetFactory(std::shared_ptr<ILogFactory> factory);
  static ILogFactory& Factory();

  static LogPtr GetLogger(std::string_view name) { return Factory().GetLogger(name); }
  // Returns a logger with the name of this type.
  template <class T>
  static LogPtr GetLogger() {
    return GetLogger(SimpleTypeName(typeid(T)));
  }
  // Returns the type's name without namespace, enclosing class and template arguments. For a std::shared_ptr, this is
  // the name of the type that it points to.
  static std::string SimpleTypeName(const std::type_info& type);
};

// Writes to the engine's log: "NAME: message", or "TRACE NAME: message" for traces. Exceptions are written
// without the name.
class CustomLog : public ILog {
 public:
  explicit CustomLog(std::string name);

  void LogTrace(std::string_view message) override;
  void LogInfo(std::string_view message) override;
  void LogWarning(std::string_view message) override;
  void LogError(std::string_view message) override;
  void LogException(std::exception_ptr exception) override;
  bool IsTraceEnabled() const override;  // returns the session's property "IsTraceLogEnabled"

 private:
  std::string _prefix;  // "NAME: "
};

class CustomLogFactory : public ILogFactory {
 public:
  LogPtr GetLogger(std::string_view name) override;
};

// A logger that writes nothing.
class StubLog : public ILog {
 public:
  void LogTrace(std::string_view) override {}
  void LogInfo(std::string_view) override {}
  void LogWarning(std::string_view) override {}
  void LogError(std::string_view) override {}
  void LogException(std::exception_ptr) override {}
  bool IsTraceEnabled() const override { return false; }
};

class StubLogFactory : public ILogFactory {
 public:
  LogPtr GetLogger(std::string_view) override { return std::make_shared<StubLog>(); }
};

}  // namespace plom
