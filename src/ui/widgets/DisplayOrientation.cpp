#include "DisplayOrientation.h"

#include "EngineLog.h"
#include "Phone.h"

namespace plom {
namespace {

constexpr double CHECK_INTERVAL_SECONDS = 0.1;

const char* OrientationName(ScreenOrientation orientation) {
  switch (orientation) {
    case ScreenOrientation::Portrait: return "Portrait";
    case ScreenOrientation::UpsideDown: return "PortraitUpsideDown";
    case ScreenOrientation::LandscapeLeft: return "LandscapeLeft";
    case ScreenOrientation::LandscapeRight: return "LandscapeRight";
  }
  return "Unknown";
}

}  // namespace

bool DisplayOrientation::IsPortrait() const {
  return _currentOrientation == ScreenOrientation::Portrait || _currentOrientation == ScreenOrientation::UpsideDown;
}

void DisplayOrientation::OnCreated() {
  StoreAndReportOrientation(CurrentPhone().Screen->Orientation());
  StartTimer("CheckOrientation", 0, CHECK_INTERVAL_SECONDS, [this] { CheckOrientation(); });
}

void DisplayOrientation::CheckOrientation() {
  const ScreenOrientation orientation = CurrentPhone().Screen->Orientation();
  if (orientation != _currentOrientation) StoreAndReportOrientation(orientation);
}

void DisplayOrientation::StoreAndReportOrientation(ScreenOrientation orientation) {
  _currentOrientation = orientation;
  WriteLog(LogKind::Info, std::string("Orientation changed to ") + OrientationName(orientation));
  OrientationChanged.Invoke(orientation);
}

}  // namespace plom
