// The display settings of the scene. Existing objects follow a change within a few frames. Objects that are loaded
// later also use the new setting.
#pragma once

#include "ApplicationOptions.h"
#include "ISurface.h"

namespace plom {

// How objects are drawn.
// - TransparentMode: completely, because no virtual pit is open.
// - PitViewClippingMode: only the parts inside the pit.
// - PortalMode: all parts that are visible through the pit's opening and not deeper than the pit.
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

  // SceneMode defines if objects are visible, or their marks on the ground, or both. ProjectionType defines how the
  // marks look.
  virtual SceneMode GetCurrentProjectionsMode() const = 0;
  virtual void ChangeProjectionMode(SceneMode mode) = 0;
  virtual ProjectionType GetCurrentProjectionType() const = 0;
  virtual void ChangeProjectionType(ProjectionType type) = 0;
  // With autosize, the mark of the object that the user aims at shows the object's real width.
  virtual bool IsProjectionAutosizeEnabled() const = 0;
  virtual void ChangeProjectionAutosize(bool isEnabled) = 0;

  virtual SurfaceShadingType GetCurrentSurfaceShadingType() const = 0;  // of areas and building models
  virtual void ChangeSurfaceShadingType(SurfaceShadingType type) = 0;
  // Whether an outline is drawn round the object that the user aims at.
  virtual bool AreOutlinesShown() const = 0;
  virtual void ChangeOutlinesVisiblity(bool isVisible) = 0;
  virtual RenderMode GetCurrentRenderMode() const = 0;
  virtual void SetRenderMode(RenderMode mode, bool justForUnderground) = 0;

  virtual bool IsSurfaceFlat() const = 0;
  virtual void SetLandscapeMode(bool showRelief) = 0;  // the user's choice; KeepReliefShown() overrides it
  virtual void ToggleLandscapeMode() = 0;
  virtual SurfaceGridMode GetCurrentSurfaceGridMode() const = 0;
  virtual void SetSurfaceGridMode(SurfaceGridMode mode) = 0;

  virtual MeasurementSystem GetMeasurementUnits() const = 0;
  virtual void SetMeasurementUnits(MeasurementSystem system) = 0;
};

}  // namespace plom
