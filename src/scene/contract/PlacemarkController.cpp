#include "PlacemarkController.h"

#include "EngineLog.h"
#include "Text.h"

namespace plom {
namespace {

constexpr std::string_view SELECT_VOICE_COMMAND = "select";

}  // namespace

void PlacemarkController::HighlightObject(Colour colour, const std::string& highlightEffectShader) {
  _highlightedObject = Highlighter->HighlightObject(Object(), colour, highlightEffectShader);
}

void PlacemarkController::UndoHighlightObject() { Highlighter->UndoHighlightObject(); }

void PlacemarkController::HideHighlightedPlacemark() {
  if (Highlighter) Highlighter->HideHighlightObject();
}

void PlacemarkController::ShowHighlightedPlacemark() {
  if (Highlighter) Highlighter->ShowHighlightObject();
}

void PlacemarkController::OnPointerClicked() {
  LogPlacemarkInfo();
  OnPlacemarkSelectRequested.Invoke(*this);
}

void PlacemarkController::OnSpeechKeywordRecognized(std::string_view keyword) {
  if (EqualsIgnoreCase(keyword, SELECT_VOICE_COMMAND)) OnPointerClicked();
}

void PlacemarkController::LogPlacemarkInfo() const {
  WriteLog(LogKind::Info,
           PlacemarkViewModel ? Replace(ToJson(*PlacemarkViewModel), ",", ",\r\n") : "PlacemarkViewModel is null.");
}

void PlacemarkController::CopyTo(Component& copy, const CopyMap& map) const {
  Component::CopyTo(copy, map);
  auto& controllerCopy = static_cast<PlacemarkController&>(copy);
  controllerCopy.PlacemarkViewModel = PlacemarkViewModel;
  controllerCopy.Highlighter = Highlighter;
  controllerCopy.IsShowAfterUndohighlight = IsShowAfterUndohighlight;
}

}  // namespace plom
