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
  // If true, a timeout does not hide the overlay, but raises OnLoaderTimout, and starts again.
  bool WithTimoutNotification = false;
  Event<> OnLoaderTimout;

  void ShowLoader() override;
  void HideLoader() override;
  void ResetLoaderAfterTimeout() override;

  // Adds a cancel button to the overlay, which appears within a second. It is removed with the overlay, or if the
  // function is empty.
  void OfferCancel(std::function<void()> onCancel);

  bool IsShown() const { return static_cast<bool>(_overlay); }

 private:
  void CountDown();  // called every second
  void ShowCancelButton() const;

  Ref<SceneObject> _overlay;
  std::function<void()> _onCancel;
  int _showCount = 0;
  int _secondsLeft = 0;
  std::shared_ptr<void> _secondsCounter;
  LogPtr _log;
};

}  // namespace plom
