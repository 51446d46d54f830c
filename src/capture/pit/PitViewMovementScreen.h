// The screen on which the user places the pit. At first, the pit is at the point on the ground at which the camera
// aims. From the first swipe on, the pit is in front of the user at a fixed distance, which only swipes change.
#pragma once

#include "Button.h"
#include "ISurface.h"
#include "PitViewConfiguration.h"
#include "PointerGesture.h"

namespace plom {

// Finds the point on the ground at which the camera aims.
class CameraSurfaceTranslationControl : public Component {
 public:
  static constexpr float MAX_TRANSLATION_DISTANCE = 20;  // metres; a farther point does not change Position
  std::optional<Vector3> Position;                       // empty if the camera does not aim at the ground

  void OnCreated() override;
  void OnEnabled() override;
  void OnDisabled() override;

 private:
  void UpdatePosition();
  Ref<ISurface> _terrain;
};

enum class PitViewPlacementType { Cursor, Swipes };

class PitViewMovementScreen : public Component {
 public:
  static constexpr float MAX_TRANSLATION_DISTANCE = 20;  // metres; swipes cannot move the pit farther
  float SwipeSensitivity = 0.05f;                        // metres per millimetre on the screen
  Ref<PointerGesture> Gesture;
  Ref<Button> PlacePitButton;  // disabled while the pit has no position
  Event<> OnPitViewMovementFinished, OnCloseButtonClicked;

  void PlaceButtonClicked() { OnPitViewMovementFinished.Invoke(); }
  void CloseButtonClicked() { OnCloseButtonClicked.Invoke(); }

  void OnCreated() override;
  void OnEveryFrame() override;
  void OnDisabled() override { _pitDistance.reset(); }

 private:
  void ChangePitDistance(const PointerEvent& pointer);

  Ref<ScenePit> _pit;
  Ref<CameraSurfaceTranslationControl> _aimedPointFinder;
  std::optional<float> _pitDistance;  // horizontal metres from the user; empty before the first swipe
  PitViewPlacementType _placementType = PitViewPlacementType::Cursor;
};

void BuildPitViewMovementScreen(SceneObject& root);

}  // namespace plom
