// Draws the virtual pit, through which the user sees pipes below the ground. Its size and place are in
// ScenePit::Configuration. It always shows the same side to the user. Lines on its walls show the depth.
#pragma once

#include "ApplicationOptions.h"
#include "PitViewConfiguration.h"
#include "Renderer.h"

namespace plom {

class DefaultPitViewController : public Component {
 public:
  MeasurementSystem CurrentMeasurementSystem = MeasurementSystem::Metric;

  // Objects above the ground are visible in the pit up to this fraction of its depth. With 0, the user sees only what
  // is visible through the opening.
  static void SetCylinderHeightOffset(float fraction);

  void OnCreated() override;
  void OnEveryFrame() override;

 protected:
  virtual void InitPitView() {}
  virtual void UpdatePitView() {}
  const PitViewConfiguration& Configuration() const { return _pit->Configuration; }
  // Draws the grid on the wall so that each repeat is a metre or a foot high, counted from the upper edge.
  void SetDepthGrid(MeshRenderer& wall, const TexturePtr& grid) const;

 private:
  void ApplyConfiguration();
  Ref<ScenePit> _pit;
};

// A cylinder in the ground, visible from outside, as if the ground were transparent. The front wall has only dots, so
// that the user can see the inner wall through it.
class CylinderPitViewController : public DefaultPitViewController {
 public:
  static constexpr float HEIGHT_OFFSET = 0.5f;
  Ref<MeshRenderer> BackwardCylinder, ForwardCylinder;

 protected:
  void InitPitView() override;
  void UpdatePitView() override;
};

// An open pit. The user sees only what is visible through its opening.
class TransparentPitViewController : public DefaultPitViewController {
 public:
  static constexpr float HEIGHT_OFFSET = 0;
  Ref<MeshRenderer> BackwardCylinder;

 protected:
  void InitPitView() override;
  void UpdatePitView() override;
};

// Passes the position and size of the pit to the shaders.
void SetPitShaderParameters(const PitViewConfiguration& pit);

// Returns the function that builds a pit of this type. Throws std::out_of_range for an unknown type.
Template PitTemplate(PitViewType type);

}  // namespace plom
