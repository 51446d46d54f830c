// Looks for a QR code in the camera image until it finds one or is told to stop.
#pragma once

#include <memory>
#include <set>
#include <string>

#include "Component.h"
#include "ILog.h"

namespace plom {

class QrCodeDetector : public Component {
 public:
  static constexpr double RETRY_DELAY_SECONDS = 3;
  static constexpr double READING_TIMEOUT_SECONDS = 20;  // of one attempt

  QrCodeDetector();

  using Texts = std::shared_ptr<const std::set<std::string>>;
  // The code's text; empty when the scan was cancelled. Codes with the given texts are passed over; the set may change
  // while the scan goes on.
  RoutineOf<std::string> ScanQrCodeWithRetry(Texts ignoredTexts = std::make_shared<std::set<std::string>>());
  void CancelQrCodeScanning();  // the newest scan

 private:
  struct Scan;
  static RoutineOf<std::string> ScanWithRetry(QrCodeDetector* detector, Texts ignoredTexts);
  static RoutineOf<std::string> ScanQrCode(std::shared_ptr<const Scan> scan, Texts ignoredTexts, double timeoutSeconds);

  std::weak_ptr<Scan> _scan;
  LogPtr _log;
};

// The frame in which the user holds the code; shown while a scan runs.
void BuildQrCodeFrame(SceneObject& root);

}  // namespace plom
