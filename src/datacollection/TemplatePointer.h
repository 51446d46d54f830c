// The pointer with which the user marks a position in the scene: a dot with arrows, and a mark on the ground below it.
#pragma once

#include <array>

#include "Collider.h"
#include "Renderer.h"
#include "Text3d.h"

namespace plom {

// Fades images in and out, one after the other, until StopFading().
class FadeEffect : public Component {
 public:
  float FadingSpeed = 0.9f;  // the pause between two images is 1 minus this, in seconds
  std::vector<Ref<Renderer>> FadingImages;

  void Fading();
  void StopFading();
  bool IsFading() const { return _fadingRoutine.IsRunning(); }
  void OnFirstFrame() override { StopFading(); }

 private:
  static Routine Run(Ref<FadeEffect> effect);
  void SetAlpha(std::size_t image, float alpha) const;
  RoutineHandle _fadingRoutine;
};

enum class FadeDirection { None, Left, Right, Top, Bottom };

class TemplatePointer : public Component {
 public:
  static constexpr float PROJECTION_VISIBILITY_THRESHOLD = 0.05f;  // metres above or below the ground
  static constexpr float ELEVATION_TEXT_OFFSET = 0.05f;

  std::array<Ref<FadeEffect>, 4> Arrows;  // left, right, top, bottom
  Ref<Collider> YAxis;                    // the handle that changes the height
  Ref<Renderer> YAxisRenderer;
  Ref<SceneObject> Projection, ProjectionLine;
  Ref<TextRenderer> ElevationText;

  Vector3 Position() const { return Object().Position(); }
  void SetProjectionOnSurface(const Vector3& position);
  float GetPointerHeight() const;  // metres above its mark on the ground
  void ShowFadeEffect(FadeDirection direction);
  void EnableYAxisGO(bool state) { YAxis->Object().SetActive(state); }
  void SetOutlineEffect(bool isEnabled);  // highlights the handle that changes the height
  // Turns the pointer to the user. If the user stands on it, it gets the camera's heading.
  void LookAtCamera();

 private:
  FadeDirection _fadeEffectDirection = FadeDirection::None;
};

void BuildTemplatePointer(SceneObject& root);
// Builds an arrow that shows the direction to an object outside the camera's view.
void BuildArrowPointer(SceneObject& root);

}  // namespace plom
