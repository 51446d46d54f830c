// Counts who is busy in its screen area and shows the overlay meanwhile. When the user has waited for 45 s since the
// last ShowLoader, it gives up.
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
  // Instead of removing the overlay, a time-out raises the event, again and again.
  bool WithTimoutNotification = false;
  Event<> OnLoaderTimout;

  void ShowLoader() override;
  void HideLoader() override;
  void ResetLoaderAfterTimeout() override;

  // Once the wait has lasted a moment, the overlay has a button that leads back. It goes with the overlay; an empty one
  // takes it away.
  void OfferCancel(std::function<void()> goBack);

  bool IsShown() const { return static_cast<bool>(_overlay); }

 private:
  void Watch();  // each second
  void ShowCancelButton() const;

  Ref<SceneObject> _overlay;
  std::function<void()> _goBack;
  int _showCount = 0;
  int _secondsLeft = 0;
  std::shared_ptr<void> _watching;
  LogPtr _log;
};

}  // namespace plom
