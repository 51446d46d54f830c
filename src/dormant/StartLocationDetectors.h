// Find a first place for the user before any calibration: by the current fix, by the company's default, by Wi-Fi.
#pragma once

#include "ApiClient.h"
#include "CompaniesApiClient.h"
#include "ErrorReason.h"
#include "Event.h"
#include "ILoaderController.h"

namespace plom {

// Each run of StartDetection ends with one of the two events. Detectors that work by themselves show the loading
// overlay meanwhile; whoever starts one keeps it until the routine has ended.
class ILocationDetector {
 public:
  virtual ~ILocationDetector() = default;
  virtual Routine StartDetection(std::string companySlug) = 0;
  // Nobody listens any more; a running detection goes on.
  void StopDetection();

  Event<const DetectedLocation&> OnLocationDetected;
  Event<const ErrorReason&> OnDetectionFailure;
};

// Falls back to the second detector when the first finds nothing within 200 m.
class CombinedLocationDetector : public ILocationDetector {
 public:
  CombinedLocationDetector(std::shared_ptr<ILocationDetector> gnssLocationDetector,
                           std::shared_ptr<ILocationDetector> defaultLocationDetector);
  Routine StartDetection(std::string companySlug) override;

 private:
  const std::shared_ptr<ILocationDetector> _gnssLocationDetector;
  const std::shared_ptr<ILocationDetector> _defaultLocationDetector;
};

class GnssLocationDetector : public ILocationDetector {
 public:
  explicit GnssLocationDetector(ILoaderController* loaderController);
  Routine StartDetection(std::string companySlug) override;

 private:
  const Ref<ILoaderController> _loaderController;
};

// Where the map of the active company opens.
class DefaultLocationDetector : public ILocationDetector {
 public:
  explicit DefaultLocationDetector(ILoaderController* loaderController);
  Routine StartDetection(std::string companySlug) override;
  // Metres on the ground of half a map's picture, 640 pixels wide.
  static int GetAccuracyFromZoom(int zoom);

 private:
  const Ref<ILoaderController> _loaderController;
  const CompaniesApiClient _companiesApiClient;
};

// The access points in sight. This one sees none; a phone with a scanner overrides it.
class WiFiScanner {
 public:
  using Success = std::function<void(std::vector<WiFiAccessPoint>)>;
  using Failure = std::function<void(ErrorReason)>;
  virtual ~WiFiScanner() = default;
  virtual void GetWiFiAccessPoints(Success success, Failure) { success({}); }
};

class WiFiLocationDetector : public ILocationDetector {
 public:
  explicit WiFiLocationDetector(ILoaderController* loaderController,
                                std::shared_ptr<WiFiScanner> scanner = std::make_shared<WiFiScanner>());
  Routine StartDetection(std::string companySlug) override;

 private:
  const Ref<ILoaderController> _loaderController;
  const std::shared_ptr<WiFiScanner> _scanner;
};

}  // namespace plom
