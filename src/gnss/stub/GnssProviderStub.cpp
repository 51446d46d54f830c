#include "GnssProviderStub.h"

#include <cmath>
#include <random>

#include "AppSettings.h"
#include "Camera.h"
#include "Clock.h"
#include "ExpectCallbacks.h"
#include "ISceneReferenceFrame.h"
#include "LandscapeApiFacade.h"
#include "PlomGeoidUndulationDetector.h"
#include "RoutineResult.h"
#include "Scene.h"
#include "ThrowIfEmpty.h"
#include "UserLocationManager.h"

namespace plom {

void GnssProviderStub::Init(std::shared_ptr<ApplicationOptionsManager> applicationOptionsManager,
                            INtpProvider* ntpProvider) {
  ThrowIfEmpty(applicationOptionsManager, "applicationOptionsManager");
  ThrowIfEmpty(ntpProvider, "ntpProvider");
  _applicationOptionsManager = std::move(applicationOptionsManager);
  _ntpProvider = ntpProvider;
}

void GnssProviderStub::CreateHeightDetectors() {
  if (_geoidHeightDetector) return;
  const AppSettings& settings = AppSettings::Instance();
  const auto landscapeApi =
      std::make_shared<LandscapeApiFacade>(settings.BingApiKey, settings.BackendServerUrl, SessionProperties());
  _geoidHeightDetector = std::make_shared<PlomGeoidUndulationDetector>(landscapeApi, this);
  _groundHeightDetector = std::make_unique<PlomOrthometricElevationDetector>(landscapeApi, this);
}

void GnssProviderStub::GetGnssDevicesAsync(const std::string&, GnssDevicesCallback successCallback,
                                           GnssErrorCallback errorCallback) {
  ExpectCallbacks(successCallback, errorCallback);
  _log->LogInfo("Get gnss devices.");
  StubGnssDevices ? successCallback(*StubGnssDevices) : errorCallback(ErrorReason("Error"));
}

void GnssProviderStub::StartListenDeviceAsync(const std::string&, GnssConnectedCallback successCallback,
                                              GnssErrorCallback errorCallback, GnssDataCallback dataReceivedCallback) {
  ExpectCallbacks(successCallback, errorCallback, dataReceivedCallback);
  _log->LogInfo("Start listen device.");
  if (StubConnectedGnssDevice.empty()) return errorCallback(ErrorReason("Error"));
  _sending.Stop();
  CreateHeightDetectors();
  successCallback(StubConnectedGnssDevice, StubConnectedGnssDevice);
  _sending = StartRoutine(SendFixes(this, std::move(dataReceivedCallback)));
}

void GnssProviderStub::StopListenDevice() {
  _log->LogInfo("Stop listen devices.");
  _sending.Stop();
}

Routine GnssProviderStub::SendFixes(GnssProviderStub* stub, GnssDataCallback dataReceivedCallback) {
  while (true) {
    co_yield Seconds{1.0 / std::max(stub->GnssHertz, 1)};
    GnssData fix;
    if (stub->FixMode <= Mode::Near) {
      RoutineOf<Place> placeRoutine = FindPlace(stub);
      while (ResumeRoutine(placeRoutine)) co_yield placeRoutine.LastValue();
      fix = stub->CreateFix(ResultOf(placeRoutine));
    }
    if (stub->LogsFixes)
      stub->_log->LogInfoFormat("Gnss data stubbed for next location: lat {0}, long {1}, alt {2}, is valid {3}",
                                fix.Latitude, fix.Longitude, fix.Altitude.value_or(0), fix.IsValid());
    dataReceivedCallback(fix);
  }
}

RoutineOf<GnssProviderStub::Place> GnssProviderStub::FindPlace(GnssProviderStub* stub) {
  Place place{stub->Latitude, stub->Longitude, stub->OrthometricAltitude, stub->GeoidHeight};
  if (stub->FixMode == Mode::Explicit) {
    co_yield place;
    co_return;
  }
  const UserLocationManager& userLocationManager = SingletonOf<UserLocationManager>();
  const bool usesUserPosition = stub->FixMode == Mode::Near;
  const CompanyPtr company = usesUserPosition ? nullptr : ExecutionContext::Instance().ActiveCompany();
  const GeoCoordinate location = usesUserPosition ? userLocationManager.GetUserLocation().IgnoreAltitude()
                                                  : GeoCoordinate(company->DefaultLatitude, company->DefaultLongitude);
  RoutineOf<double> heightRoutine = stub->_geoidHeightDetector->DetectUndulation(location);
  while (ResumeRoutine(heightRoutine)) co_yield heightRoutine.LastValue();
  const auto geoidHeight = ResultOf(heightRoutine);

  double orthometricHeight = 0;
  if (usesUserPosition) {
    const auto antennaOffset = stub->_applicationOptionsManager->GetOptions().AntennaPositionOffset;
    const Vector3 cameraPosition = Camera::Main()->Object().Position();
    orthometricHeight =
        SingletonOf<ISceneReferenceFrame>().GetEllipsoid().GetEllipsoidalHeightOfThePoint(cameraPosition, 0) +
        antennaOffset.value_or(AntennaPositionOffset{}).Offset.y - geoidHeight;
  } else {
    heightRoutine = stub->_groundHeightDetector->DetectHeight(location);
    while (ResumeRoutine(heightRoutine)) co_yield heightRoutine.LastValue();
    orthometricHeight = ResultOf(heightRoutine) + userLocationManager.GetUserHeight();
  }
  place = {location.Latitude, location.Longitude, orthometricHeight, geoidHeight};
  co_yield place;
}

GnssData GnssProviderStub::CreateFix(const Place& place) const {
  constexpr double MIN_ACCURACY = 0.01, NEGLIGIBLE_ERROR = 0.00001;  // metres
  constexpr double DEGREES_PER_METRE = 0.00001;
  static std::mt19937 randomGenerator(std::random_device{}());
  const auto createRandomError = [&](float maxError) {
    return AddsRandomErrors && maxError > 0
               ? std::uniform_real_distribution<double>(-maxError, maxError)(randomGenerator)
               : 0.0;
  };
  const double northError = createRandomError(MaxLatitudeErrorMetres),
               eastError = createRandomError(MaxLongitudeErrorMetres),
               upError = createRandomError(MaxAltitudeErrorMetres);
  const auto toAccuracy = [](double error) { return error < NEGLIGIBLE_ERROR ? MIN_ACCURACY : error; };

  GnssMetaInfo meta;
  meta.IsValid = true;
  meta.HorizontalAccuracy = toAccuracy(std::hypot(northError, eastError));
  meta.VerticalAccuracy = toAccuracy(std::abs(upError));
  const UtcTime now = _ntpProvider->GetNetworkTime();
  meta.Gga.FixTime = now - std::chrono::floor<std::chrono::days>(now);
  meta.Gga.Latitude = place.Latitude + northError * DEGREES_PER_METRE;
  meta.Gga.Longitude = place.Longitude + eastError * DEGREES_PER_METRE;
  meta.Gga.Altitude = place.OrthometricHeight.value_or(0);
  meta.Gga.HeightOfGeoid = place.GeoidHeight.value_or(0);
  meta.ProviderName = "GnssProviderStub";
  meta.IsTrusted = IsTrusted;
  std::optional<double> altitude = place.OrthometricHeight;
  if (altitude) *altitude += place.GeoidHeight.value_or(0) + upError;
  const double latitude = meta.Gga.Latitude, longitude = meta.Gga.Longitude;
  return {latitude, longitude, altitude, std::move(meta)};
}

}  // namespace plom
