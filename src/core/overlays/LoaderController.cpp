#include "LoaderController.h"

#include "ForegroundTimeout.h"
#include "GlobalLoaderController.h"
#include "LogManager.h"

namespace plom {

LoaderController::LoaderController()
    : OverlayTemplate(&BuildLoaderOverlay), _log(LogManager::GetLogger<LoaderController>()) {}

void LoaderController::ShowLoader() {
  _secondsLeft = TIMEOUT_SECONDS;
  if (_showCount == 0) {
    if (!_overlay) {
      _overlay = Instantiate(OverlayTemplate, "Loader", &Object());
      if (const auto* sign = _overlay->Get<GlobalLoaderController>())
        sign->CancelButton->Clicked.AddListener(this, [this] {
          if (const auto goBack = std::exchange(_goBack, {})) goBack();
        });
    }
    _watching = CountForegroundSeconds(*this, [this](int) { Watch(); });
  }
  ++_showCount;
}

void LoaderController::HideLoader() {
  if (_showCount > 0) --_showCount;
  if (_showCount == 0) ResetLoaderAfterTimeout();
}

void LoaderController::OfferCancel(std::function<void()> goBack) {
  _goBack = std::move(goBack);
  if (!_goBack) ShowCancelButton();
}

void LoaderController::ShowCancelButton() const {
  if (!_overlay) return;
  if (const auto* sign = _overlay->Get<GlobalLoaderController>())  // small signs have none
    sign->CancelButton->Object().SetActive(static_cast<bool>(_goBack));
}

void LoaderController::ResetLoaderAfterTimeout() {
  _goBack = {};
  _showCount = 0;
  _watching = nullptr;
  Destroy(_overlay);
}

void LoaderController::Watch() {
  ShowCancelButton();
  try {
    if (--_secondsLeft >= 0) return;
    _log->LogWarningFormat("Loader {0} is timed out. {1}", Object().Name(), WithTimoutNotification);
    if (WithTimoutNotification) {
      _secondsLeft = TIMEOUT_SECONDS;
      OnLoaderTimout.Invoke();
    } else {
      ResetLoaderAfterTimeout();
    }
  } catch (...) {
    _log->LogError("Exception at the loader.");
    _log->LogException(std::current_exception());
    ResetLoaderAfterTimeout();
  }
}

}  // namespace plom
