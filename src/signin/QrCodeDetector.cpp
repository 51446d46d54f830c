#include "QrCodeDetector.h"

#define ZX_USE_UTF8
#include <ZXing/ReadBarcode.h>

#include "Clock.h"
#include "ErrorReason.h"
#include "LogManager.h"
#include "Media.h"
#include "Phone.h"
#include "Screens.h"
#include "Task.h"

namespace plom {
namespace {

constexpr int IMAGE_WIDTH = 640;                 // pixels; enough for a code that fills a third of the image
constexpr double IMAGE_INTERVAL_SECONDS = 0.25;  // between two camera images

// Returns the text of the first QR code that is not ignored. Empty if there is none.
std::string FindCode(const CameraFrame& frame, const std::set<std::string>& ignoredTexts) {
  if (frame.Rgba.empty()) return {};
  const int rowBytes = static_cast<int>(frame.Rgba.size()) / frame.Height;
  const std::uint8_t* topRow = frame.Rgba.data() + frame.Rgba.size() - rowBytes;
  const ZXing::ImageView image(topRow, frame.Width, frame.Height, ZXing::ImageFormat::RGBX, -rowBytes);
  ZXing::DecodeHints hints;
  hints.setFormats(ZXing::BarcodeFormat::QRCode);
  for (const ZXing::Result& code : ZXing::ReadBarcodes(image, hints))
    if (code.isValid() && !ignoredTexts.contains(code.text())) return code.text();
  return {};
}

}  // namespace

// A scan for QR codes. However it ends, its destructor removes the frame from the screen.
struct QrCodeDetector::Scan {
  bool IsCancelled = false;
  Ref<SceneObject> Frame;
  ~Scan() { Destroy(Frame); }
};

QrCodeDetector::QrCodeDetector() : _log(LogManager::GetLogger<QrCodeDetector>()) {}

RoutineOf<std::string> QrCodeDetector::ScanQrCodeWithRetry(Texts ignoredTexts) {
  return ScanWithRetry(this, std::move(ignoredTexts));
}

void QrCodeDetector::CancelQrCodeScanning() {
  const auto scan = _runningScan.lock();
  if (!scan) return;
  scan->IsCancelled = true;
  Destroy(scan->Frame);
}

RoutineOf<std::string> QrCodeDetector::ScanWithRetry(QrCodeDetector* detector, Texts ignoredTexts) {
  ILog& log = *detector->_log;
  log.LogInfo("Starting QR code scanning.");
  const auto scan = std::make_shared<Scan>();
  detector->_runningScan = scan;
  scan->Frame = &AddToRoot(*Instantiate(&BuildQrCodeFrame, "QrCodeFrame"));
  while (true) {
    const auto attempt = AsTask(ScanQrCode(scan, ignoredTexts, READING_TIMEOUT_SECONDS));
    co_yield attempt.Run();
    if (scan->IsCancelled) {
      co_yield std::string();
      co_return;
    }
    if (!attempt.IsFaulted()) {
      log.LogInfo("QR code successfully scanned.");
      co_yield attempt.Result();
      co_return;
    }
    log.LogInfoFormat("Failed to read qr code, reasone {0}", MessageOf(attempt.Exception()));
    co_yield Seconds{RETRY_DELAY_SECONDS};
    log.LogInfo("Retry QR code scanning.");
  }
}

RoutineOf<std::string> QrCodeDetector::ScanQrCode(std::shared_ptr<const Scan> scan, Texts ignoredTexts,
                                                  double timeoutSeconds) {
  const double deadline = CurrentClock().MonotonicSeconds() + timeoutSeconds;
  while (!scan->IsCancelled && CurrentClock().MonotonicSeconds() < deadline) {
    const auto search = RunJob([frame = CurrentPhone().CameraImage->Capture(IMAGE_WIDTH), texts = *ignoredTexts] {
      return FindCode(frame, texts);
    });
    co_yield search;
    if (!search->Result().empty()) {
      co_yield search->Result();
      co_return;
    }
    co_yield Seconds{IMAGE_INTERVAL_SECONDS};
  }
  throw std::runtime_error("No QR code was found.");
}

void BuildQrCodeFrame(SceneObject& root) {
  constexpr float SIZE = 160, LENGTH = 36, WIDTH = 5;  // canvas units
  constexpr Vector2 PLACE{0.5f, 0.66f};                // above the sign-in screen's text, also in landscape
  UseScreenUnits(root.Add<Canvas>());
  SceneObject& frame = AddRectangle(root, "Frame");
  RectOf(frame).SetAnchors(PLACE, PLACE).SetSizeDelta(Vector2(SIZE));
  for (const Vector2 corner : {Vector2(0, 0), Vector2(1, 0), Vector2(0, 1), Vector2(1, 1)})
    for (const Vector2 size : {Vector2(LENGTH, WIDTH), Vector2(WIDTH, LENGTH)}) {
      auto& stroke = AddImage(frame, "Corner");
      stroke.SetSprite(RoundedSprite(WIDTH / 2));
      stroke.IsHittable = false;
      RectOf(stroke.Object()).Place(corner, size);
    }
}

}  // namespace plom
