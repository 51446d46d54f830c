// Detectors of the user's first position, before any calibration: from the current fix, from the company's default
// position or from Wi-Fi.
#pragma once

#include "ApiClient.h"
#include "CompaniesApiClient.h"
#include "ErrorReason.h"
#include "Event.h"
#include "ILoaderController.h"

namespace plom {

// Each detection ends with OnLocationDetected or OnDetectionFailure. All detectors except CombinedLocationDetector show
// the loading overlay during the detection. A detector must exist until its routine has ended.
class ILocationDetector {
 public:
  virtual ~ILocationDetector() = default;
  virtual Routine StartDetection(std::string companySlug) = 0;
  // Removes all listeners. A running detection continues.
  void StopDetection();

  Event<const DetectedLocation&> OnLocationDetected;
  Event<const ErrorReason&> OnDetectionFailure;
};

// Uses the second detector if the first one finds no position with an accuracy of 200 m or better.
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

// Finds the position at which the map of the active company opens.
class DefaultLocationDetector : public ILocationDetector {
 public:
  explicit DefaultLocationDetector(ILoaderController* loaderController);
  Routine StartDetection(std::string companySlug) override;
  // Returns half the width of the area that a map image of 640 pixels shows at the equator, in metres.
  static int GetAccuracyFromZoom(int zoom);

 private:
  const Ref<ILoaderController> _loaderController;
  const CompaniesApiClient _companiesApiClient;
};

// Finds nearby Wi-Fi access points. This class finds none; a phone with a scanner must override it.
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
  const std::shared_ptr<WiFiScanner> _wiFiScanner;
};

}  // namespace plom
