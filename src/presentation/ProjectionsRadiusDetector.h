// The marks under the user's feet glow: strongly within a step, with a wave that runs along them, weakly around it. For
// as long as it is enabled.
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
  struct Glowing {
    Ref<SceneObject> Projection;
    Glow Strength;
  };

  std::vector<Glowing> ProjectionsUnderFeet() const;
  void ShowGlow(SceneObject& projection, Glow glow) const;
  // Below the mark, made when it glows for the first time. Areas have none.
  SceneObject* HighlightOf(SceneObject& projection) const;

  Ref<const ISceneReferenceFrame> _scene;
  Ref<const IPlacemarksManager> _placemarksManager;
  std::vector<Glowing> _glowing;
  double _nextLook = 0;  // on the frames' clock
};

// Sends the wave out again and again: its reach in metres is a global value of the shaders.
class UserPositionBoundsSetter : public Component {
 public:
  static constexpr float MAX_BOUNDS_DISTANCE = 7.5f;
  static constexpr float MIN_BOUNDS_DISTANCE = 0.2f;

  void SetUserPositionBounds();
  void OnCreated() override;

 private:
  float _value = MIN_BOUNDS_DISTANCE;
};

}  // namespace plom
