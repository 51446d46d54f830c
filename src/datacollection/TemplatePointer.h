// What the user moves over the scene to say where something is: a dot with arrows, and its mark on the ground.
#pragma once

#include <array>

#include "Collider.h"
#include "Renderer.h"
#include "Text3d.h"

namespace plom {

// Images that light up as a wave, again and again.
class FadeEffect : public Component {
 public:
  float FadingSpeed = 0.9f;  // the nearer to 1, the faster
  std::vector<Ref<Renderer>> FadingImages;

  void Fading();
  void StopFading();
  bool IsFading() const { return _fading.IsRunning(); }
  void OnFirstFrame() override { StopFading(); }

 private:
  static Routine Run(Ref<FadeEffect> effect);
  void SetAlpha(std::size_t image, float alpha) const;
  RoutineHandle _fading;
};

enum class FadeDirection { None, Left, Right, Top, Bottom };

class TemplatePointer : public Component {
 public:
  static constexpr float PROJECTION_VISIBILITY_THRESHOLD = 0.05f;  // metres above or below the ground
  static constexpr float ELEVATION_TEXT_OFFSET = 0.05f;

  std::array<Ref<FadeEffect>, 4> Arrows;  // left, right, top, bottom
  Ref<Collider> YAxis;                    // the handle for heights
  Ref<Renderer> YAxisLook;
  Ref<SceneObject> Projection, ProjectionLine;
  Ref<TextRenderer> ElevationText;

  Vector3 Position() const { return Object().Position(); }
  void SetProjectionOnSurface(const Vector3& position);
  float GetPointerHeight() const;  // above its mark
  void ShowFadeEffect(FadeDirection direction);
  void EnableYAxisGO(bool state) { YAxis->Object().SetActive(state); }
  void SetOutlineEffect(bool isEnabled);  // while the handle is in use
  // Turns its front to the user, unless he stands upon it.
  void LookAtCamera();

 private:
  FadeDirection _fadeEffectDirection = FadeDirection::None;
};

void BuildTemplatePointer(SceneObject& root);
// Leads to what is out of view.
void BuildArrowPointer(SceneObject& root);

}  // namespace plom
