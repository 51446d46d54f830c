// The pointer with which the user marks a position in the scene: a dot with arrows, and a mark on the ground below it.
#pragma once

#include <array>

#include "Collider.h"
#include "Renderer.h"
#include "Text3d.h"

namespace plom {

// Shows images one after the other, then hides them in the same order. Repeats this until StopFading().
class FadeEffect : public Component {
 public:
  float FadingSpeed = 0.9f;  // the pause between two images is 1 - FadingSpeed seconds
  std::vector<Ref<Renderer>> FadingImages;

  void Fading();
  void StopFading();
  bool IsFading() const { return _fadingRoutine.IsRunning(); }
  void OnFirstFrame() override { StopFading(); }

 private:
  static Routine RunFading(Ref<FadeEffect> effect);
  void SetAlpha(std::size_t imageIndex, float alpha) const;
  RoutineHandle _fadingRoutine;
};

enum class FadeDirection { None, Left, Right, Top, Bottom };

class TemplatePointer : public Component {
 public:
  static constexpr float PROJECTION_VISIBILITY_THRESHOLD = 0.05f;  // metres; nearer to the ground, the mark is hidden
  static constexpr float ELEVATION_TEXT_OFFSET = 0.05f;

  std::array<Ref<FadeEffect>, 4> Arrows;  // left, right, top, bottom
  Ref<Collider> HeightHandle;             // a press on it lets the user change the height
  Ref<Renderer> HeightHandleRenderer;
  Ref<SceneObject> Projection, ProjectionLine;
  Ref<TextRenderer> ElevationText;

  Vector3 Position() const { return Object().Position(); }
  void SetProjectionOnSurface(const Vector3& position);
  float GetPointerHeight() const;  // metres above its mark on the ground
  void ShowFadeEffect(FadeDirection direction);
  void EnableYAxisGO(bool state) { HeightHandle->Object().SetActive(state); }
  void SetHandleHighlighted(bool isHighlighted);
  // Turns the pointer so that its forward axis points away from the user. If the user stands at the pointer, turns it
  // to the camera's heading.
  void LookAtCamera();

 private:
  FadeDirection _fadeEffectDirection = FadeDirection::None;
};

void BuildTemplatePointer(SceneObject& root);
// Builds an arrow that shows the direction to an object outside the camera's view.
void BuildArrowToObject(SceneObject& root);

}  // namespace plom
