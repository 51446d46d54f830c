// How the scene is shown. Each choice counts for what is loaded later, too, and reaches what stands within a few
// frames.
#pragma once

#include "ApplicationOptions.h"
#include "ISurface.h"

namespace plom {

// Whether a pit is open: what lies in the ground is then cut off at its wall, or seen in it alone.
enum class RenderMode { TransparentMode, PitViewClippingMode, PortalMode };
PLOM_DESCRIBE_ENUM(RenderMode, TransparentMode, PitViewClippingMode, PortalMode)

inline const char* ShaderOf(RenderMode mode) {
  switch (mode) {
    case RenderMode::PitViewClippingMode: return "PitClipping";
    case RenderMode::PortalMode: return "PitPortal";
    default: return "Custom/TransparentSetting";
  }
}

class ISceneDisplay {
 public:
  virtual ~ISceneDisplay() = default;

  // Which is seen, objects or their marks on the ground, and how those marks look.
  virtual SceneMode GetCurrentProjectionsMode() const = 0;
  virtual void ChangeProjectionMode(SceneMode mode) = 0;
  virtual ProjectionType GetCurrentProjectionType() const = 0;
  virtual void ChangeProjectionType(ProjectionType type) = 0;
  // Whether the mark of what the cursor rests on grows to its true width and depth.
  virtual bool GetCurrentAutosizeProjectionState() const = 0;
  virtual void ChangeProjectionAutosize(bool isEnabled) = 0;

  virtual SurfaceShadingType GetCurrentSurfaceShadingType() const = 0;  // of areas and models
  virtual void ChangeSurfaceShadingType(SurfaceShadingType type) = 0;
  // Round what the cursor rests on.
  virtual bool GetShowOutlines() const = 0;
  virtual void ChangeOutlinesVisiblity(bool isVisible) = 0;
  virtual RenderMode GetCurrentRenderMode() const = 0;
  virtual void SetRenderMode(RenderMode mode, bool justForUnderground) = 0;

  virtual bool IsSurfaceFlat() const = 0;
  virtual void SetLandscapeMode(bool showRelief) = 0;  // the user's choice
  virtual void ToggleLandscapeMode() = 0;
  virtual SurfaceGridMode GetCurrentSurfaceGridMode() const = 0;
  virtual void SetSurfaceGridMode(SurfaceGridMode mode) = 0;

  virtual MeasurementSystem GetMeasurementUnits() const = 0;
  virtual void SetMeasurementUnits(MeasurementSystem system) = 0;
};

}  // namespace plom
