// A usage event, in the backend's format.
#pragma once

#include "Constants.h"
#include "Json.h"

namespace plom {

struct TelemetryEvent {
  static constexpr std::string_view ANDROID_PLATFORM = "ANDROID";
  static constexpr std::string_view IOS_PLATFORM = "IOS";
  static constexpr std::string_view UWP_PLATFORM = "UWP";
  static constexpr std::string_view EDITOR_PLATFORM = "EDITOR";
  static constexpr std::string_view NO_COMPANY_SLUG = "NOT-SELECTED-YET";
  static constexpr std::string_view NO_TEAM_SLUG = "NOT-SELECTED-TEAM-YET";

  Guid Id;
  Guid SessionId;
  std::string DeviceId;
  Guid CompanyId;
  std::string CompanySlug{NO_COMPANY_SLUG};
  std::string TeamSlug{NO_TEAM_SLUG};
  UtcTime CreationDateUtc{};
  std::string EventType;
  JsonMap<std::string> Data;
  std::string Platform{ANDROID_PLATFORM};
  std::string DeviceName;
  std::string AppVersion;
  std::string Project{Constants::PRODUCT_NAME};
  std::string OS;
  std::string ApiVersion{Constants::API_VERSION};
  std::string DeviceModel;
};
PLOM_DESCRIBE(TelemetryEvent, Id, SessionId, DeviceId, CompanyId, CompanySlug, TeamSlug, CreationDateUtc, EventType,
              Data, Platform, DeviceName, AppVersion, Project, OS, ApiVersion, DeviceModel)

}  // namespace plom
