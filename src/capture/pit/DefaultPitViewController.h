// Draws the virtual pit, through which the user sees pipes below the ground. The pit's size and position are in
// ScenePit::Configuration. When the user walks round the pit, it turns, so that the user always sees the same side.
#pragma once

#include "ApplicationOptions.h"
#include "PitViewConfiguration.h"
#include "Renderer.h"

namespace plom {

class DefaultPitViewController : public Component {
 public:
  MeasurementSystem CurrentMeasurementSystem = MeasurementSystem::Metric;

  // Sets a limit for the objects that are drawn above the pit: their greatest height above the ground, as a fraction of
  // the pit's depth. With 0, the user sees into the pit only through its opening, otherwise also through the ground in
  // front of it.
  static void SetCylinderHeightOffset(float fraction);

  void OnCreated() override;
  void OnEveryFrame() override;

 protected:
  virtual void SetUpShaders() {}
  virtual void UpdateGridTextures() {}  // called in each frame
  const PitViewConfiguration& Configuration() const { return _pit->Configuration; }
  // Covers the wall with a grid texture that shows the depth: the texture repeats every metre or foot, counted from the
  // upper edge.
  void ApplyGridTexture(MeshRenderer& wall, const TexturePtr& gridTexture) const;

 private:
  void ApplyConfiguration();
  Ref<ScenePit> _pit;
};

// A cylinder in the ground, visible from outside, as if the ground were transparent. The outer wall has only dots, so
// that the user can see the inner wall through it.
class CylinderPitViewController : public DefaultPitViewController {
 public:
  static constexpr float VISIBLE_HEIGHT_FRACTION = 0.5f;  // see SetCylinderHeightOffset()
  Ref<MeshRenderer> InnerWall, OuterWall;

 protected:
  void SetUpShaders() override;
  void UpdateGridTextures() override;
};

// A pit or a portal. The user sees into it only through its opening, not through the ground in front of it.
class TransparentPitViewController : public DefaultPitViewController {
 public:
  static constexpr float VISIBLE_HEIGHT_FRACTION = 0;  // see SetCylinderHeightOffset()
  Ref<MeshRenderer> InnerWall;

 protected:
  void SetUpShaders() override;
  void UpdateGridTextures() override;
};

// Passes the position and size of the pit to the shaders.
void SetPitShaderParameters(const PitViewConfiguration& pit);

// Returns the function that builds a pit of this type. Throws std::out_of_range for an unknown type.
Template PitBuilderOf(PitViewType type);

}  // namespace plom
