// Places the pit: where the camera looks, or further and nearer with a finger.
#pragma once

#include "Button.h"
#include "ISurface.h"
#include "PitViewConfiguration.h"
#include "PointerGesture.h"

namespace plom {

// Finds the place on the terrain that the camera looks at.
class CameraSurfaceTranslationControl : public Component {
 public:
  static constexpr float MAX_TRANSLATION_DISTANCE = 20;  // metres; further places are passed by
  std::optional<Vector3> Position;                       // none while it looks past the terrain

  void OnCreated() override;
  void OnEnabled() override;
  void OnDisabled() override;

 private:
  void Aim();
  Ref<ISurface> _landscape;
};

enum class PitViewPlacementType { Cursor, Swipes };

class PitViewMovementScreen : public Component {
 public:
  static constexpr float MAX_TRANSLATION_DISTANCE = 20;  // metres
  float SwipeSensitivity = 0.05f;                        // metres a millimetre of the screen
  Ref<PointerGesture> Gesture;
  Ref<Button> PlaceButton;  // only while the pit has a place
  Event<> OnPitViewMovementFinished, OnCloseButtonClicked;

  void PlaceButtonClicked() { OnPitViewMovementFinished.Invoke(); }
  void CloseButtonClicked() { OnCloseButtonClicked.Invoke(); }

  void OnCreated() override;
  void OnEveryFrame() override;
  void OnDisabled() override { _swipeDistance.reset(); }

 private:
  void PointerMoved(const PointerEvent& finger);

  Ref<ScenePit> _pit;
  Ref<CameraSurfaceTranslationControl> _translationControl;
  std::optional<float> _swipeDistance;  // metres from the camera
  PitViewPlacementType _placement = PitViewPlacementType::Cursor;
};

void BuildPitViewMovementScreen(SceneObject& root);

}  // namespace plom
