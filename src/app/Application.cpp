#include "Application.h"

#include "AppSettings.h"
#include "ArCamera.h"
#include "AudioClipsManager.h"
#include "DisplayOrientation.h"
#include "GlobalInitializer.h"
#include "HttpEventPublisher.h"
#include "LoaderController.h"
#include "LogHandlersManager.h"
#include "MobileMainSceneManager.h"
#include "NotificationManager.h"
#include "SceneBuilder.h"
#include "Session.h"
#include "Telemetry.h"
#include "UserLocationManager.h"
#include "Widgets.h"

namespace plom {
namespace {

constexpr int TOASTS_ORDER = 200;  // over every screen

LoaderController& BuildOverlays() {
  const auto toasts = SceneObject::Create("Notifications");
  auto& canvas = toasts->Add<Canvas>();
  canvas.Order = TOASTS_ORDER;
  canvas.SetScaler({400, 800}, 0.5f);
  BuildNotificationArea(AddRectangle(*toasts, "Area"));
  return SceneObject::Create("GlobalLoaderPlaceholder")->Add<LoaderController>();
}

}  // namespace

void BuildApplication() {
  const auto services = SceneObject::Create("Services");
  services->Add<GlobalInitializer>();
  services->Add<ExecutionContext>();
  services->Add<LogHandlersManager>();
  services->Add<AudioClipsManager>();
  Telemetry::SetPublisherFactory([](TelemetryPlaceholder& host) {
    return std::make_unique<HttpEventPublisher>(host, AppSettings::Instance().BackendServerUrl, SessionProperties());
  });

  SceneObject::Create("DynamicObjects");
  BuildArCamera(*SceneObject::Create("ArSessionOrigin"));
  services->Add<DisplayOrientation>();
  services->Add<UserLocationManager>();
  LoaderController& loader = BuildOverlays();
  BuildSession(*SceneObject::Create("Session"));
  BuildScene(&loader);
  SceneObject::Create("MainScene")->Add<MobileMainSceneManager>();
}

}  // namespace plom
