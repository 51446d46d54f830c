// The pit as it is seen: where its configuration says, turned to the user. Its depth is marked on the walls.
#pragma once

#include "ApplicationOptions.h"
#include "PitViewConfiguration.h"
#include "Renderer.h"

namespace plom {

class DefaultPitViewController : public Component {
 public:
  MeasurementSystem CurrentMeasurementSystem = MeasurementSystem::Metric;

  // Up to which share of the pit's height above the ground things are shown in it; 0 is an open pit.
  static void SetCylinderHeightOffset(float share);

  void OnCreated() override;
  void OnEveryFrame() override;

 protected:
  virtual void InitPitView() {}
  virtual void UpdatePitView() {}
  const PitViewConfiguration& Configuration() const { return _pit->Configuration; }
  // One repeat of the grid stands for a metre, or a foot; it counts from the upper edge.
  void SetDepthGrid(MeshRenderer& wall, const TexturePtr& grid) const;

 private:
  void FollowConfiguration();
  Ref<ScenePit> _pit;
};

// A round body in the ground, seen from outside as if the street were glass: through its front, marked with dots, one
// sees its inner wall.
class CylinderPitViewController : public DefaultPitViewController {
 public:
  static constexpr float HEIGHT_OFFSET = 0.5f;
  Ref<MeshRenderer> BackwardCylinder, ForwardCylinder;

 protected:
  void InitPitView() override;
  void UpdatePitView() override;
};

// An open pit, of which one sees what its opening leaves.
class TransparentPitViewController : public DefaultPitViewController {
 public:
  static constexpr float HEIGHT_OFFSET = 0;
  Ref<MeshRenderer> BackwardCylinder;

 protected:
  void InitPitView() override;
  void UpdatePitView() override;
};

// Tells the shaders where the pit is.
void SetPitShaderParameters(const PitViewConfiguration& pit);

// std::out_of_range for a type that there is none of.
Template PitTemplate(PitViewType type);

}  // namespace plom
