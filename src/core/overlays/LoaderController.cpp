/*
 * Counts running operations and keeps one overlay and one foreground timer for all of them. The
 * first operation creates both, and each tick updates the cancel button and counts down to the
 * timeout. The last HideLoader(), a timeout without notification and an exception during a tick
 * all end in the same reset.
 */
#include "LoaderController.h"

#include "ForegroundTimeout.h"
#include "GlobalLoaderController.h"
#include "LogManager.h"

namespace plom {

LoaderController::LoaderController()
    : OverlayTemplate(&BuildLoaderOverlay), _log(LogManager::GetLogger<LoaderController>()) {}

void LoaderController::ShowLoader() {
  // Every new operation restarts the countdown for all that are running.
  _secondsUntilTimeout = TIMEOUT_SECONDS;
  if (_operationCount == 0) {
    if (!_overlay) {
      _overlay = Instantiate(OverlayTemplate, "Loader", &Object());
      if (const auto* loadingOverlay = _overlay->Get<GlobalLoaderController>())
        loadingOverlay->CancelButton->Clicked.AddListener(this, [this] {
          // The exchange empties _onCancel before the call, so a second click finds nothing to
          // run.
          if (const auto onCancel = std::exchange(_onCancel, {})) onCancel();
        });
    }
    _everySecondTimer = CountForegroundSeconds(*this, [this](int) { OnSecondElapsed(); });
  }
  ++_operationCount;
}

void LoaderController::HideLoader() {
  if (_operationCount > 0) --_operationCount;
  if (_operationCount == 0) ResetLoaderAfterTimeout();
}

void LoaderController::SetCancelFunction(std::function<void()> onCancel) {
  _onCancel = std::move(onCancel);
  // Only hiding happens at once; a new function's button waits for the next tick.
  if (!_onCancel) ShowOrHideCancelButton();
}

void LoaderController::ShowOrHideCancelButton() const {
  if (!_overlay) return;
  if (const auto* loadingOverlay = _overlay->Get<GlobalLoaderController>())  // other overlays have no cancel button
    loadingOverlay->CancelButton->Object().SetActive(static_cast<bool>(_onCancel));
}

void LoaderController::ResetLoaderAfterTimeout() {
  _onCancel = {};
  _operationCount = 0;
  _everySecondTimer = nullptr;
  Destroy(_overlay);
}

void LoaderController::OnSecondElapsed() {
  ShowOrHideCancelButton();
  try {
    // From 45, ticks 1 to 45 count down to 0 and return; the 46th reaches -1 and times out.
    if (--_secondsUntilTimeout >= 0) return;
    _log->LogWarningFormat("Loader {0} is timed out. {1}", Object().Name(), WithTimoutNotification);
    if (WithTimoutNotification) {
      _secondsUntilTimeout = TIMEOUT_SECONDS;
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
