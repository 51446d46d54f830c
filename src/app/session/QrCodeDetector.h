// Looks for a QR code in the camera image until it finds one or is told to stop.
#pragma once

#include <memory>

#include "Component.h"
#include "ILog.h"

namespace plom {

class QrCodeDetector : public Component {
 public:
  static constexpr double RETRY_DELAY_SECONDS = 3;
  static constexpr double READING_TIMEOUT_SECONDS = 20;  // of one attempt

  QrCodeDetector();

  // std::string: the code's text; empty when the scan was cancelled. A code with the given text is passed over.
  Routine ScanQrCodeWithRetry(std::string passedOver = {});
  void CancelQrCodeScanning();  // the newest scan

 private:
  struct Scan;
  static Routine ScanWithRetry(QrCodeDetector* detector, std::string passedOver);
  static Routine ScanQrCode(std::shared_ptr<const Scan> scan, std::string passedOver, double timeoutSeconds);

  std::weak_ptr<Scan> _scan;
  LogPtr _log;
};

// The frame in which the user holds the code; shown while a scan runs.
void BuildQrCodeFrame(SceneObject& root);

}  // namespace plom
