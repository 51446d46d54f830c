// Hands out the loggers of the factory that was installed at start.
#pragma once

#include <string_view>
#include <typeinfo>

#include "ILog.h"

namespace plom {

class LogManager {
 public:
  // Once in a run. Whoever took a logger before keeps a silent one.
  static void SetFactory(std::shared_ptr<ILogFactory> factory);
  static ILogFactory& Factory();

  static LogPtr GetLogger(std::string_view name) { return Factory().GetLogger(name); }
  // Named after the type.
  template <class T>
  static LogPtr GetLogger() {
    return GetLogger(SimpleTypeName(typeid(T)));
  }
  // Without namespace, enclosing class or template arguments; of a shared pointer the name of what it points to.
  static std::string SimpleTypeName(const std::type_info& type);
};

// Writes to the engine's log: "TRACE " for trace lines, the name, ": ", the message.
class CustomLog : public ILog {
 public:
  explicit CustomLog(std::string name);

  void LogTrace(std::string_view message) override;
  void LogInfo(std::string_view message) override;
  void LogWarning(std::string_view message) override;
  void LogError(std::string_view message) override;
  void LogException(std::exception_ptr exception) override;
  bool IsTraceEnabled() const override;  // the session's "IsTraceLogEnabled"

 private:
  std::string _prefix;
};

class CustomLogFactory : public ILogFactory {
 public:
  LogPtr GetLogger(std::string_view name) override;
};

// Says nothing.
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
