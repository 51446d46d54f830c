// Hints that are visible for a limited time.
#pragma once

#include "Graphics2d.h"
#include "Routine.h"

namespace plom {

// Shows a hint for a few seconds, shortly after the screen has appeared for the first time.
class HintsController : public Component {
 public:
  float DelayTime = 0.3f;  // seconds until the hint appears
  float LifeTime = 5;      // seconds until the hint disappears again
  Ref<SceneObject> Hint;

  void OnFirstFrame() override;
  void OnDisabled() override;

 private:
  static Routine Show(Ref<HintsController> controller);
};

// The company's disclaimer, in front of all screens except debug screens and notifications. The disclaimer disappears
// after LIFE_TIME, or when the user taps the screen.
class DisclaimerController : public Component {
 public:
  static constexpr float LIFE_TIME = 5.0f;  // seconds
  Ref<TextGraphic> Text;

  const std::string& Disclaimer() const { return Text->Text(); }
  void SetDisclaimer(std::string text) { Text->SetText(std::move(text)); }
  void ClickScreenEvent() { Destroy(Ref<SceneObject>(&Object())); }

  void OnCreated() override;
  void OnEveryFrame() override;

 private:
  float _timer = 0;
};
void BuildDisclaimer(SceneObject& root);  // adds its own canvas

}  // namespace plom
