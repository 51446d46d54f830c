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

// The loading overlay, while this stands.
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
  constexpr double ACCURACY_TRESHOLD = 200;  // metres
  constexpr double SECONDS_BETWEEN_LOOKS = 0.5;
  std::optional<DetectedLocation> found;
  bool hasEnded = false;
  const auto finding = _gnssLocationDetector->OnLocationDetected.Subscribe([&](const DetectedLocation& location) {
    found = location;
    hasEnded = true;
  });
  const auto failing =
      _gnssLocationDetector->OnDetectionFailure.Subscribe([&](const ErrorReason&) { hasEnded = true; });
  co_yield _gnssLocationDetector->StartDetection(companySlug);
  while (!hasEnded) co_yield Seconds{SECONDS_BETWEEN_LOOKS};
  _gnssLocationDetector->StopDetection();
  if (found && found->Accuracy && *found->Accuracy <= ACCURACY_TRESHOLD) {
    OnLocationDetected.Invoke(*found);
    co_return;
  }
  const auto passing = _defaultLocationDetector->OnLocationDetected.Subscribe(
      [this](const DetectedLocation& location) { OnLocationDetected.Invoke(location); });
  const auto passingFailure = _defaultLocationDetector->OnDetectionFailure.Subscribe(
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
  const auto asking =
      AsTask(_companiesApiClient.GetCompany(session.ActiveCompany()->Slug, session.ActiveCompanyTeamSlug()));
  co_yield asking.Run();
  if (asking.IsFaulted()) {
    OnDetectionFailure.Invoke(ErrorReason(asking.Exception()));
    co_return;
  }
  const CompanyPtr company = asking.Result();
  OnLocationDetected.Invoke({GeoCoordinate(company->DefaultLatitude, company->DefaultLongitude), company->DefaultZoom,
                             GetAccuracyFromZoom(company->DefaultZoom)});
}

int DefaultLocationDetector::GetAccuracyFromZoom(int zoom) {
  constexpr double EARTH_LENGTH = 40000;  // kilometres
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
  const auto scanning = AsTask(AsyncDecorator<Points>(
      [scanner = _scanner](auto success, auto failure) { scanner->GetWiFiAccessPoints(success, failure); }));
  co_yield scanning.Run();
  if (scanning.IsFaulted() || scanning.Result().empty()) {
    OnDetectionFailure.Invoke(scanning.IsFaulted() ? ErrorReason(scanning.Exception())
                                                   : ErrorReason("No points found"));
    co_return;
  }
  const auto locating = AsTask(ApiClient(SessionProperties()).GetLocationFromWifiPoints(scanning.Result()));
  co_yield locating.Run();
  if (!locating.IsFaulted()) {
    OnLocationDetected.Invoke(locating.Result());
    co_return;
  }
  OnDetectionFailure.Invoke(ErrorReason(locating.Exception()));
  WriteLog(LogKind::Warning, MessageOf(locating.Exception()));
}

}  // namespace plom
