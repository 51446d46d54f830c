#include "LogHandlersManager.h"

#include "AppSettings.h"
#include "Constants.h"
#include "ExecutionContext.h"
#include "FileLog.h"
#include "Identity.h"
#include "LogentriesLog.h"
#include "Phone.h"
#include "System.h"

namespace plom {
namespace {

// This frequent message is not sent to the remote log, because it does not help the log's readers.
constexpr std::string_view EXCLUDED_MESSAGE =
    "deleting an allocation that is older than its permitted lifetime of 4 frames";

LogContext CreateLogContext(const IExecutionContext& sessionProperties) {
  const ISystem& phoneSystem = *CurrentPhone().System;
  return {
      .Project = std::string(Constants::PRODUCT_NAME),
      .AppVersion = phoneSystem.ApplicationVersion(),
      .DeviceType = ToText(sessionProperties.GetProperty<DeviceType>("DeviceType")),
      .DeviceId = sessionProperties.GetProperty<std::string>("DeviceId"),
      .DeviceName = sessionProperties.GetProperty<std::string>("DeviceName"),
      .DeviceInfo = Format("{0} version: {1}, Os: {2}, Device model: {3}", Constants::PRODUCT_NAME,
                           phoneSystem.ApplicationVersion(), phoneSystem.OperatingSystem(), phoneSystem.DeviceModel()),
      .SessionId = sessionProperties.GetProperty<Guid>("SessionId").Text()};
}

LogLevel LevelOf(LogKind kind) {
  switch (kind) {
    case LogKind::Warning: return LogLevel::Warn;
    case LogKind::Error:
    case LogKind::Exception: return LogLevel::Error;
    default: return LogLevel::Info;
  }
}

void ForwardEntry(const LogEntry& entry, IExternalLog& log) {
  const LogLevel level = LevelOf(entry.Kind);
  const bool hasStackTrace = level == LogLevel::Error && !entry.Stack.empty();
  log.Log(hasStackTrace ? entry.Text + " Stacktrace: " + entry.Stack : entry.Text, level);
}

}  // namespace

void LogHandlersManager::OnCreated() {
  const AppSettings& settings = AppSettings::Instance();
  const LogContext context = CreateLogContext(ExecutionContext::Instance());
  const auto remoteLog =
      std::make_shared<LogentriesLog>(settings.RemoteLogServerUrl, settings.LogentriesToken, context);
  _remoteSubscription = ListenToLog([remoteLog](const LogEntry& entry) {
    if (entry.Text.find(EXCLUDED_MESSAGE) == std::string::npos) ForwardEntry(entry, *remoteLog);
  });
  if (!settings.FileLogEnabled) return;
  const auto fileLog = std::make_shared<FileLog>(CurrentPhone().System->DataFolder(), context);
  _fileSubscription = ListenToLog([fileLog](const LogEntry& entry) { ForwardEntry(entry, *fileLog); });
}

void LogHandlersManager::OnDestroyed() {
  _remoteSubscription = nullptr;
  _fileSubscription = nullptr;
}

}  // namespace plom
