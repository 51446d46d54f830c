#include "LogManager.h"

#include <cxxabi.h>

#include <cstdlib>

#include "EngineLog.h"
#include "ExecutionContext.h"
#include "ThrowIfEmpty.h"

namespace plom {
namespace {

std::shared_ptr<ILogFactory>& InstalledFactory() {
  static std::shared_ptr<ILogFactory> factory;
  return factory;
}

}  // namespace

void LogManager::SetFactory(std::shared_ptr<ILogFactory> factory) {
  ThrowIfEmpty(factory, "factory");
  if (InstalledFactory()) throw std::logic_error("Log factory already configured.");
  InstalledFactory() = std::move(factory);
}

ILogFactory& LogManager::Factory() {
  static StubLogFactory stubFactory;
  const auto& installedFactory = InstalledFactory();
  return installedFactory ? *installedFactory : stubFactory;
}

std::string LogManager::SimpleTypeName(const std::type_info& type) {
  constexpr std::string_view POINTER_PREFIX = "std::shared_ptr<";
  int demanglingStatus = 0;
  const std::unique_ptr<char, void (*)(void*)> demangled(
      abi::__cxa_demangle(type.name(), nullptr, nullptr, &demanglingStatus), std::free);
  std::string_view fullName = demanglingStatus == 0 ? demangled.get() : type.name();
  if (fullName.starts_with(POINTER_PREFIX))
    fullName = Trim(fullName.substr(POINTER_PREFIX.size(), fullName.size() - POINTER_PREFIX.size() - 1));
  std::string nameWithScope;
  int templateDepth = 0;  // number of open angle brackets
  for (const char c : fullName) {
    if (c == '<') ++templateDepth;
    if (templateDepth == 0) nameWithScope += c;
    if (c == '>') --templateDepth;
  }
  const auto scopeOperatorIndex = nameWithScope.rfind("::");
  return scopeOperatorIndex == std::string::npos ? nameWithScope : nameWithScope.substr(scopeOperatorIndex + 2);
}

CustomLog::CustomLog(std::string name) {
  ThrowIfEmpty(name, "name");
  _prefix = std::move(name) + ": ";
}

void CustomLog::LogTrace(std::string_view message) {
  if (IsTraceEnabled()) WriteLog(LogKind::Info, "TRACE " + _prefix + std::string(message));
}

void CustomLog::LogInfo(std::string_view message) { WriteLog(LogKind::Info, _prefix + std::string(message)); }
void CustomLog::LogWarning(std::string_view message) { WriteLog(LogKind::Warning, _prefix + std::string(message)); }
void CustomLog::LogError(std::string_view message) { WriteLog(LogKind::Error, _prefix + std::string(message)); }
void CustomLog::LogException(std::exception_ptr exception) { WriteException(exception); }

bool CustomLog::IsTraceEnabled() const {
  const auto sessionProperties = SessionProperties();
  bool isTraceLogEnabled = false;
  return sessionProperties && sessionProperties->TryGetProperty("IsTraceLogEnabled", isTraceLogEnabled) &&
         isTraceLogEnabled;
}

LogPtr CustomLogFactory::GetLogger(std::string_view name) { return std::make_shared<CustomLog>(std::string(name)); }

}  // namespace plom
