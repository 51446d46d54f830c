#include "LoaderController.h"

#include "Clock.h"
#include "GlobalLoaderController.h"
#include "LogManager.h"

namespace plom {
namespace {
constexpr std::string_view WATCHDOG = "watchdog";
}

LoaderController::LoaderController()
    : OverlayTemplate(&BuildLoaderOverlay), _log(LogManager::GetLogger<LoaderController>()) {}

void LoaderController::ShowLoader() {
  _timeoutSeconds = CurrentClock().MonotonicSeconds() + TIMEOUT_SECONDS;
  if (_showCount == 0) {
    if (!_overlay) {
      _overlay = Instantiate(OverlayTemplate, "Loader", &Object());
      if (const auto* sign = _overlay->Get<GlobalLoaderController>())
        sign->WayBack->Clicked.AddListener(this, [this] {
          if (const auto goBack = std::exchange(_goBack, {})) goBack();
        });
    }
    StartTimer(std::string(WATCHDOG), PERIOD_TIME, PERIOD_TIME, [this] { Watch(); });
  }
  ++_showCount;
}

void LoaderController::HideLoader() {
  if (_showCount > 0) --_showCount;
  if (_showCount == 0) ResetLoaderAfterTimeout();
}

void LoaderController::OfferWayBack(std::function<void()> goBack) {
  _goBack = std::move(goBack);
  if (!_goBack) ShowWayBack();
}

void LoaderController::ShowWayBack() const {
  if (!_overlay) return;
  if (const auto* sign = _overlay->Get<GlobalLoaderController>())  // small signs have none
    sign->WayBack->Object().SetActive(static_cast<bool>(_goBack));
}

void LoaderController::ResetLoaderAfterTimeout() {
  _goBack = {};
  _showCount = 0;
  CancelTimer(WATCHDOG);
  Destroy(_overlay);
}

void LoaderController::Watch() {
  ShowWayBack();
  try {
    if (CurrentClock().MonotonicSeconds() <= _timeoutSeconds) return;
    _log->LogWarningFormat("Loader {0} is timed out. {1}", Object().Name(), WithTimoutNotification);
    if (WithTimoutNotification) {
      _timeoutSeconds = CurrentClock().MonotonicSeconds() + TIMEOUT_SECONDS;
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
