// Things that show themselves for a while.
#pragma once

#include "Graphics2d.h"
#include "Routine.h"

namespace plom {

// A hint shortly after its screen appears, once.
class HintsController : public Component {
 public:
  float DelayTime = 0.3f;  // seconds, as the next
  float LifeTime = 5;
  Ref<SceneObject> Hint;

  void OnFirstFrame() override;
  void OnDisabled() override;

 private:
  static Routine Show(Ref<HintsController> controller);
};

// The company's disclaimer over everything; gone after a while or with a tap.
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
void BuildDisclaimer(SceneObject& root);  // with a canvas of its own

}  // namespace plom
