// Counts the operations in its part of the screen, and shows the loading overlay while there are any. After 45 s
// without a new operation, hides the overlay, unless WithTimoutNotification is true.
#pragma once

#include "Component.h"
#include "ILoaderController.h"
#include "ILog.h"
#include "SceneObject.h"

namespace plom {

class LoaderController : public Component, public ILoaderController {
 public:
  static constexpr int TIMEOUT_SECONDS = 45;

  LoaderController();

  Template OverlayTemplate;
  // If true, a timeout does not hide the overlay. Instead, it raises OnLoaderTimout, and the 45 s start again.
  bool WithTimoutNotification = false;
  Event<> OnLoaderTimout;

  void ShowLoader() override;
  void HideLoader() override;
  void ResetLoaderAfterTimeout() override;

  // Shows a cancel button on the overlay within a second. The button calls the function once. An empty function hides
  // the button. When the overlay is hidden, the function is removed, too.
  void SetCancelFunction(std::function<void()> onCancel);

  bool IsShown() const { return static_cast<bool>(_overlay); }

 private:
  void OnSecondElapsed();  // called every second
  void ShowOrHideCancelButton() const;

  Ref<SceneObject> _overlay;
  std::function<void()> _onCancel;
  int _operationCount = 0;
  int _secondsUntilTimeout = 0;
  std::shared_ptr<void> _everySecondTimer;
  LogPtr _log;
};

}  // namespace plom
