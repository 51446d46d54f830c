/*
 * Finds a start location from a GNSS fix, from the company's default map position or from Wi-Fi
 * access points, and reports it through events. A routine can raise its result while it is being
 * started, so listeners must subscribe before calling StartDetection(). The combined detector
 * tries its GNSS detector first and turns to the default one if that fails or is too inaccurate.
 * The single detectors show the loading overlay while they work.
 */
#include "StartLocationDetectors.h"

#include <cmath>

#include "AppSettings.h"
#include "AsyncDecorator.h"
#include "EngineLog.h"
#include "ExecutionContext.h"
#include "GnssDataExtensions.h"
#include "IGnssManager.h"
#include "Scene.h"
#include "ThrowIfEmpty.h"

namespace plom {
namespace {

// Shows the loading overlay as long as this object exists.
class LoadingOverlay {
 public:
  explicit LoadingOverlay(Ref<ILoaderController> loader) : _loader(std::move(loader)) { _loader->ShowLoader(); }
  ~LoadingOverlay() {
    if (_loader) _loader->HideLoader();
  }
  // A copy would hide the loader a second time, perhaps while the other object still needs it.
  LoadingOverlay(const LoadingOverlay&) = delete;

 private:
  const Ref<ILoaderController> _loader;
};

}  // namespace

// Removes the listeners of everyone, not just of one caller. It does not end a running routine,
// but later events of that routine no longer reach those listeners.
void ILocationDetector::StopDetection() {
  OnLocationDetected.RemoveAllListeners();
  OnDetectionFailure.RemoveAllListeners();
}

CombinedLocationDetector::CombinedLocationDetector(std::shared_ptr<ILocationDetector> gnssLocationDetector,
                                                   std::shared_ptr<ILocationDetector> defaultLocationDetector)
    : _gnssLocationDetector(std::move(gnssLocationDetector)),
      _defaultLocationDetector(std::move(defaultLocationDetector)) {
  // Checks the members, because the parameters have already been moved from.
  ThrowIfEmpty(_gnssLocationDetector, "gnssLocationDetector");
  ThrowIfEmpty(_defaultLocationDetector, "defaultLocationDetector");
}

Routine CombinedLocationDetector::StartDetection(std::string companySlug) {
  constexpr double ACCURACY_TRESHOLD = 200;  // metres; less accurate fixes are not used
  constexpr double CHECK_INTERVAL_SECONDS = 0.5;
  // These locals are changed by the callbacks below. They live in the coroutine's frame, so the
  // references stay valid while the routine waits.
  std::optional<DetectedLocation> gnssLocation;
  bool hasGnssDetectionEnded = false;
  const auto gnssLocationSubscription =
      _gnssLocationDetector->OnLocationDetected.Subscribe([&](const DetectedLocation& location) {
        gnssLocation = location;
        hasGnssDetectionEnded = true;
      });
  const auto gnssFailureSubscription =
      _gnssLocationDetector->OnDetectionFailure.Subscribe([&](const ErrorReason&) { hasGnssDetectionEnded = true; });
  // The subscriptions above must come first, because a detector may report its result during this
  // call. The loop after it covers detectors that report later.
  co_yield _gnssLocationDetector->StartDetection(companySlug);
  while (!hasGnssDetectionEnded) co_yield Seconds{CHECK_INTERVAL_SECONDS};
  _gnssLocationDetector->StopDetection();
  // A location without an accuracy counts as unusable. An accuracy of exactly 200 is accepted,
  // while 201 leads to the default location.
  if (gnssLocation && gnssLocation->Accuracy && *gnssLocation->Accuracy <= ACCURACY_TRESHOLD) {
    OnLocationDetected.Invoke(*gnssLocation);
    co_return;
  }
  // From here on, the results of the default detector are passed on unchanged, so a listener of
  // this object sees one result whichever detector supplied it.
  const auto defaultLocationSubscription = _defaultLocationDetector->OnLocationDetected.Subscribe(
      [this](const DetectedLocation& location) { OnLocationDetected.Invoke(location); });
  const auto defaultFailureSubscription = _defaultLocationDetector->OnDetectionFailure.Subscribe(
      [this](const ErrorReason& reason) { OnDetectionFailure.Invoke(reason); });
  co_yield _defaultLocationDetector->StartDetection(companySlug);
  _defaultLocationDetector->StopDetection();
}

GnssLocationDetector::GnssLocationDetector(ILoaderController* loaderController) : _loaderController(loaderController) {
  ThrowIfEmpty(_loaderController, "loaderController");
}

Routine GnssLocationDetector::StartDetection(std::string) {
  // As a local of the coroutine, the overlay is hidden on whichever path the routine ends.
  const LoadingOverlay overlay(_loaderController);
  const GnssData fix = SingletonOf<IGnssManager>().ReadGnss();
  if (fix.IsValid())
    OnLocationDetected.Invoke({ToGeoCoordinate(fix), ExecutionContext::Instance().ActiveCompany()->DefaultZoom,
                               fix.MetaInfo.HorizontalAccuracyOrStub()});
  else
    OnDetectionFailure.Invoke(ErrorReason("Gnss data isn't valid"));
  // Nothing here waits, but without this statement the function would not be a coroutine and would
  // have to return a Routine itself.
  co_return;
}

DefaultLocationDetector::DefaultLocationDetector(ILoaderController* loaderController)
    : _loaderController(loaderController),
      _companiesApiClient(AppSettings::Instance().BackendServerUrl, SessionProperties()) {
  ThrowIfEmpty(_loaderController, "loaderController");
}

Routine DefaultLocationDetector::StartDetection(std::string) {
  const LoadingOverlay overlay(_loaderController);
  const ExecutionContext& sessionProperties = ExecutionContext::Instance();
  // The request uses the active company and team of the session; the slug parameter is ignored.
  const auto companyTask = AsTask(_companiesApiClient.GetCompany(sessionProperties.ActiveCompany()->Slug,
                                                                 sessionProperties.ActiveCompanyTeamSlug()));
  co_yield companyTask.Run();
  // A failed request becomes a failure event, and Result() is read only after this check.
  if (companyTask.IsFaulted()) {
    OnDetectionFailure.Invoke(ErrorReason(companyTask.Exception()));
    co_return;
  }
  const CompanyPtr company = companyTask.Result();
  OnLocationDetected.Invoke({GeoCoordinate(company->DefaultLatitude, company->DefaultLongitude), company->DefaultZoom,
                             GetAccuracyFromZoom(company->DefaultZoom)});
}

// Estimates the accuracy in metres as half the width of a 640-pixel map image at the equator. At
// zoom 10 the world is 1024 * 256 = 262144 pixels wide, so 320 pixels cover 48.828 km and the
// result is 48828. Each further zoom level halves the distance.
int DefaultLocationDetector::GetAccuracyFromZoom(int zoom) {
  constexpr double EARTH_LENGTH = 40000;  // kilometres round the equator
  constexpr double MERCATOR_TILE_SIZE = 256, IMAGE_SIZE = 640;
  return static_cast<int>(std::floor(EARTH_LENGTH / (std::exp2(zoom) * MERCATOR_TILE_SIZE) * IMAGE_SIZE * 0.5 * 1000));
}

WiFiLocationDetector::WiFiLocationDetector(ILoaderController* loaderController, std::shared_ptr<WiFiScanner> scanner)
    : _loaderController(loaderController), _wiFiScanner(std::move(scanner)) {
  ThrowIfEmpty(_loaderController, "loaderController");
  ThrowIfEmpty(_wiFiScanner, "scanner");
}

// Works in two stages, a scan for access points and then a server request that turns them into a
// location. A failure in the first stage ends the routine before the request.
Routine WiFiLocationDetector::StartDetection(std::string) {
  using Points = std::vector<WiFiAccessPoint>;
  const LoadingOverlay overlay(_loaderController);
  // The lambda holds its own shared pointer, which keeps the scanner alive during the scan.
  // AsyncDecorator turns the two callbacks into something the routine can wait for.
  const auto wiFiScanTask = AsTask(AsyncDecorator<Points>(
      [scanner = _wiFiScanner](auto success, auto failure) { scanner->GetWiFiAccessPoints(success, failure); }));
  co_yield wiFiScanTask.Run();
  // The order matters: the result is read only if the scan did not fail. A scan that finds no
  // points counts as a failure too.
  if (wiFiScanTask.IsFaulted() || wiFiScanTask.Result().empty()) {
    OnDetectionFailure.Invoke(wiFiScanTask.IsFaulted() ? ErrorReason(wiFiScanTask.Exception())
                                                       : ErrorReason("No points found"));
    co_return;
  }
  const auto locationTask = AsTask(ApiClient(SessionProperties()).GetLocationFromWifiPoints(wiFiScanTask.Result()));
  co_yield locationTask.Run();
  if (!locationTask.IsFaulted()) {
    OnLocationDetected.Invoke(locationTask.Result());
    co_return;
  }
  OnDetectionFailure.Invoke(ErrorReason(locationTask.Exception()));
  // Of the failures in this routine, only a failed location request is also logged here.
  WriteLog(LogKind::Warning, MessageOf(locationTask.Exception()));
}

}  // namespace plom
