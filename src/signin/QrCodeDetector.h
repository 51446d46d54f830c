// Searches the camera image for a QR code until one is found or the scan is cancelled.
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
  static constexpr double READING_TIMEOUT_SECONDS = 20;  // of one attempt; RETRY_DELAY_SECONDS later, the next starts

  QrCodeDetector();

  using Texts = std::shared_ptr<const std::set<std::string>>;
  // Yields the text of the first QR code that is not in ignoredTexts, or an empty text if the scan was cancelled. The
  // caller may change ignoredTexts during the scan.
  RoutineOf<std::string> ScanQrCodeWithRetry(Texts ignoredTexts = std::make_shared<std::set<std::string>>());
  void CancelQrCodeScanning();  // cancels the newest scan

 private:
  struct Scan;
  static RoutineOf<std::string> ScanWithRetry(QrCodeDetector* detector, Texts ignoredTexts);
  static RoutineOf<std::string> ScanQrCode(std::shared_ptr<const Scan> scan, Texts ignoredTexts, double timeoutSeconds);

  std::weak_ptr<Scan> _runningScan;
  LogPtr _log;
};

// Builds the frame that shows where to hold the code. It is visible during a scan.
void BuildQrCodeFrame(SceneObject& root);

}  // namespace plom
