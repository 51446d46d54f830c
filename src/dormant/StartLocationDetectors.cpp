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
class Overlay {
 public:
  explicit Overlay(Ref<ILoaderController> loader) : _loader(std::move(loader)) { _loader->ShowLoader(); }
  ~Overlay() {
    if (_loader) _loader->HideLoader();
  }
  Overlay(const Overlay&) = delete;

 private:
  const Ref<ILoaderController> _loader;
};

}  // namespace

void ILocationDetector::StopDetection() {
  OnLocationDetected.RemoveAllListeners();
  OnDetectionFailure.RemoveAllListeners();
}

CombinedLocationDetector::CombinedLocationDetector(std::shared_ptr<ILocationDetector> gnssLocationDetector,
                                                   std::shared_ptr<ILocationDetector> defaultLocationDetector)
    : _gnssLocationDetector(std::move(gnssLocationDetector)),
      _defaultLocationDetector(std::move(defaultLocationDetector)) {
  ThrowIfEmpty(_gnssLocationDetector, "gnssLocationDetector");
  ThrowIfEmpty(_defaultLocationDetector, "defaultLocationDetector");
}

Routine CombinedLocationDetector::StartDetection(std::string companySlug) {
  constexpr double ACCURACY_TRESHOLD = 200;  // metres; less accurate positions are not used
  constexpr double CHECK_INTERVAL_SECONDS = 0.5;
  std::optional<DetectedLocation> foundLocation;
  bool hasDetectionEnded = false;
  const auto locationSubscription =
      _gnssLocationDetector->OnLocationDetected.Subscribe([&](const DetectedLocation& location) {
        foundLocation = location;
        hasDetectionEnded = true;
      });
  const auto failureSubscription =
      _gnssLocationDetector->OnDetectionFailure.Subscribe([&](const ErrorReason&) { hasDetectionEnded = true; });
  co_yield _gnssLocationDetector->StartDetection(companySlug);
  while (!hasDetectionEnded) co_yield Seconds{CHECK_INTERVAL_SECONDS};
  _gnssLocationDetector->StopDetection();
  if (foundLocation && foundLocation->Accuracy && *foundLocation->Accuracy <= ACCURACY_TRESHOLD) {
    OnLocationDetected.Invoke(*foundLocation);
    co_return;
  }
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
  const Overlay overlay(_loaderController);
  const GnssData fix = SingletonOf<IGnssManager>().ReadGnss();
  if (fix.IsValid())
    OnLocationDetected.Invoke({ToGeoCoordinate(fix), ExecutionContext::Instance().ActiveCompany()->DefaultZoom,
                               fix.MetaInfo.HorizontalAccuracyOrStub()});
  else
    OnDetectionFailure.Invoke(ErrorReason("Gnss data isn't valid"));
  co_return;
}

DefaultLocationDetector::DefaultLocationDetector(ILoaderController* loaderController)
    : _loaderController(loaderController),
      _companiesApiClient(AppSettings::Instance().BackendServerUrl, SessionProperties()) {
  ThrowIfEmpty(_loaderController, "loaderController");
}

Routine DefaultLocationDetector::StartDetection(std::string) {
  const Overlay overlay(_loaderController);
  const ExecutionContext& session = ExecutionContext::Instance();
  const auto companyRequest =
      AsTask(_companiesApiClient.GetCompany(session.ActiveCompany()->Slug, session.ActiveCompanyTeamSlug()));
  co_yield companyRequest.Run();
  if (companyRequest.IsFaulted()) {
    OnDetectionFailure.Invoke(ErrorReason(companyRequest.Exception()));
    co_return;
  }
  const CompanyPtr company = companyRequest.Result();
  OnLocationDetected.Invoke({GeoCoordinate(company->DefaultLatitude, company->DefaultLongitude), company->DefaultZoom,
                             GetAccuracyFromZoom(company->DefaultZoom)});
}

int DefaultLocationDetector::GetAccuracyFromZoom(int zoom) {
  constexpr double EARTH_LENGTH = 40000;  // kilometres round the equator
  constexpr double MERCATOR_TILE_SIZE = 256, IMAGE_SIZE = 640;
  return static_cast<int>(std::floor(EARTH_LENGTH / (std::exp2(zoom) * MERCATOR_TILE_SIZE) * IMAGE_SIZE * 0.5 * 1000));
}

WiFiLocationDetector::WiFiLocationDetector(ILoaderController* loaderController, std::shared_ptr<WiFiScanner> scanner)
    : _loaderController(loaderController), _scanner(std::move(scanner)) {
  ThrowIfEmpty(_loaderController, "loaderController");
  ThrowIfEmpty(_scanner, "scanner");
}

Routine WiFiLocationDetector::StartDetection(std::string) {
  using Points = std::vector<WiFiAccessPoint>;
  const Overlay overlay(_loaderController);
  const auto scan = AsTask(AsyncDecorator<Points>(
      [scanner = _scanner](auto success, auto failure) { scanner->GetWiFiAccessPoints(success, failure); }));
  co_yield scan.Run();
  if (scan.IsFaulted() || scan.Result().empty()) {
    OnDetectionFailure.Invoke(scan.IsFaulted() ? ErrorReason(scan.Exception()) : ErrorReason("No points found"));
    co_return;
  }
  const auto locationRequest = AsTask(ApiClient(SessionProperties()).GetLocationFromWifiPoints(scan.Result()));
  co_yield locationRequest.Run();
  if (!locationRequest.IsFaulted()) {
    OnLocationDetected.Invoke(locationRequest.Result());
    co_return;
  }
  OnDetectionFailure.Invoke(ErrorReason(locationRequest.Exception()));
  WriteLog(LogKind::Warning, MessageOf(locationRequest.Exception()));
}

}  // namespace plom
