#include "Application.h"

#include "Adjustment.h"
#include "AppSettings.h"
#include "ArCamera.h"
#include "ArPlaneDetector.h"
#include "AudioClipsManager.h"
#include "BimProgress.h"
#include "Calibrations.h"
#include "CanvasSafeArea.h"
#include "DataCollectionScreens.h"
#include "DebugTools.h"
#include "DisplayOrientation.h"
#include "GlobalInitializer.h"
#include "HttpEventPublisher.h"
#include "InfoCards.h"
#include "LoaderController.h"
#include "LocationCorrections.h"
#include "LocationLog.h"
#include "LogHandlersManager.h"
#include "Maps.h"
#include "Menus.h"
#include "MobileMainSceneManager.h"
#include "Notes.h"
#include "NotificationManager.h"
#include "Panels.h"
#include "Panorama.h"
#include "Phone.h"
#include "PhoneLock.h"
#include "Pit.h"
#include "Positions.h"
#include "RealityCaptureScreens.h"
#include "SceneBuilder.h"
#include "SceneLoading.h"
#include "SceneMarkers.h"
#include "SceneNotices.h"
#include "SceneOptions.h"
#include "Screens.h"
#include "Session.h"
#include "SignIn.h"
#include "TagScreens.h"
#include "Telemetry.h"
#include "TrackingWatch.h"
#include "UserLocationManager.h"

namespace plom {
namespace {

LoaderController& BuildNotificationsAndLoader() {
  const auto notificationsObject = SceneObject::Create("Notifications");
  BuildNotificationArea(AddRectangle(AddScreen(*notificationsObject, ScreenLayer::Notifications), "Area"));
  notificationsObject->Get<CanvasSafeArea>()->AvoidsKeyboard = true;
  return SceneObject::Create("GlobalLoaderPlaceholder")->Add<LoaderController>();
}

// Adds MobileMainSceneManager last, because its state machine must start after the OnFirstFrame() of all other parts.
void BuildMainScene(SceneObject& scene, const ApplicationSetup& setup) {
  scene.Add<SignIn>();
  scene.Add<PhoneLock>();
  scene.Add<Positions>();
  scene.Add<LocationLog>();
  scene.Add<SceneOptions>();
  scene.Add<Panels>();
  scene.Add<Menus>();
  scene.Add<SceneMarkers>();
  scene.Add<SceneNotices>();
  scene.Add<DebugTools>();
  scene.Add<LocationCorrections>();
  scene.Add<Calibrations>(setup.IsCalibrationUnattended);
  scene.Add<Adjustment>();
  scene.Add<Maps>();
  scene.Add<Panorama>();
  scene.Add<DataCollectionScreens>();
  scene.Add<InfoCards>();
  scene.Add<TagScreens>();
  scene.Add<Notes>();
  scene.Add<RealityCaptureScreens>();
  scene.Add<Pit>();
  scene.Add<BimProgress>();
  scene.Add<SceneLoading>();
  scene.Add<MobileMainSceneManager>();
}

}  // namespace

void BuildApplication(const ApplicationSetup& setup) {
  const auto servicesObject = SceneObject::Create("Services");
  servicesObject->Add<GlobalInitializer>();
  servicesObject->Add<ExecutionContext>();
  servicesObject->Add<LogHandlersManager>();
  servicesObject->Add<AudioClipsManager>();
  Telemetry::SetPublisherFactory([](TelemetryPlaceholder& host) {
    return std::make_unique<HttpEventPublisher>(host, AppSettings::Instance().BackendServerUrl, SessionProperties());
  });

  const auto dynamicObjectsParent = SceneObject::Create("DynamicObjects");
  const auto arSessionOrigin = SceneObject::Create("ArSessionOrigin");
  BuildArCamera(*arSessionOrigin);
  BuildArPlanes(*arSessionOrigin, CurrentPhone().Ar);
  servicesObject->Add<DisplayOrientation>();
  servicesObject->Add<UserLocationManager>();
  servicesObject->Add<TrackingWatch>();
  LoaderController& loadingIndicator = BuildNotificationsAndLoader();
  BuildSession(*SceneObject::Create("Session"));
  BuildScene(&loadingIndicator);
  BuildMainScene(*SceneObject::Create("MainScene"), setup);
  // Moves the object with thousands of placemarks to the end, because FindComponent() searches the objects in order.
  dynamicObjectsParent->SetAsLastSibling();
}

Vector3 AntennaOffset() {
  // Cached, because simulated receivers call this function in every frame.
  static Ref<MobileMainSceneManager> mainSceneManager;
  if (!mainSceneManager) mainSceneManager = FindComponent<MobileMainSceneManager>();
  const bool areOptionsLoaded =
      mainSceneManager && mainSceneManager->Options() && mainSceneManager->Options()->IsOptionsLoaded();
  return (areOptionsLoaded ? mainSceneManager->CurrentOptions().AntennaPositionOffset : std::nullopt)
      .value_or(AntennaPositionOffset{})
      .Offset;
}

}  // namespace plom
