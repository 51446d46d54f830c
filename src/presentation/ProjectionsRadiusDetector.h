// While this component is enabled, the marks near the user's feet glow. Marks directly under the feet glow strongly,
// with a wave that runs along them. Marks around the feet glow weakly.
#pragma once

#include "IPlacemarksManager.h"
#include "ISceneReferenceFrame.h"

namespace plom {

class ProjectionsRadiusDetector : public Component {
 public:
  void OnCreated() override;
  void OnFirstFrame() override;
  void OnEveryFrame() override;
  void OnDisabled() override;

 private:
  enum class Glow { None, Farther, Near };
  struct GlowingMark {
    Ref<SceneObject> Projection;
    Glow GlowStrength;
  };

  std::vector<GlowingMark> FindMarksNearFeet() const;
  void SetGlow(SceneObject& markObject, Glow glow) const;
  // Returns the highlight below the mark, and creates it if it does not exist yet. nullptr for the marks of areas, and
  // if the mark is the cover of an older kind of manhole.
  SceneObject* FindOrCreateHighlight(SceneObject& markObject) const;

  Ref<const ISceneReferenceFrame> _scene;
  Ref<const IPlacemarksManager> _placemarksManager;
  std::vector<GlowingMark> _glowingMarks;
  double _nextSearchTime = 0;  // in seconds of Clock::FrameStartedAt()
};

// Increases the radius of the wave step by step, and starts again after the maximum. The radius in metres is a global
// value of the shaders.
class UserPositionBoundsSetter : public Component {
 public:
  static constexpr float MAX_BOUNDS_DISTANCE = 7.5f;
  static constexpr float MIN_BOUNDS_DISTANCE = 0.2f;

  void SetUserPositionBounds();
  void OnCreated() override;

 private:
  float _waveRadius = MIN_BOUNDS_DISTANCE;
};

}  // namespace plom
