// Keeps the ground as far below the camera as it was when that began, or as the pole with the antenna is high, however
// uneven the ground is that the user walks on.
#pragma once

#include <functional>
#include <memory>
#include <optional>

#include "ISceneReferenceFrame.h"
#include "IUserLocationManager.h"

namespace plom {

enum class FixedHeightState { None, RelatedPoleHeight, RelatedUserHeight };

// Brings the ground under the camera to a distance.
class AbstractSceneHeightOffsetter {
 public:
  AbstractSceneHeightOffsetter(ISceneReferenceFrame& sceneManager, IUserLocationManager& userLocationManager)
      : _sceneManager(&sceneManager), _userLocationManager(&userLocationManager) {}
  virtual ~AbstractSceneHeightOffsetter() = default;

  virtual void Reset() {}  // when it begins
  void FixedSceneHeight();

 protected:
  virtual float Distance() const = 0;  // metres
  IUserLocationManager& User() const { return *_userLocationManager; }
  ISceneReferenceFrame& Scene() const { return *_sceneManager; }

 private:
  Ref<ISceneReferenceFrame> _sceneManager;
  Ref<IUserLocationManager> _userLocationManager;
};

// The one that it finds, which is the user's height from then on: the next load has to begin with it.
class RelatedUserHeightOffsetter : public AbstractSceneHeightOffsetter {
 public:
  using AbstractSceneHeightOffsetter::AbstractSceneHeightOffsetter;
  void Reset() override;

 private:
  float Distance() const override { return User().GetUserHeight(); }
};

class RelatedPoleOffsetter : public AbstractSceneHeightOffsetter {
 public:
  using AbstractSceneHeightOffsetter::AbstractSceneHeightOffsetter;
  void SetElevationPoleHeight(float metres) { _elevationPoleHeight = metres; }
  // Who surveys a bare pipe stands the pole in the trench.
  void UpdateTrenchDepth(float phoneAboveGround);
  void Reset() override { _depth = 0; }

 private:
  float Distance() const override { return _elevationPoleHeight - _depth; }
  float _elevationPoleHeight = 0;
  float _depth = 0;  // metres of its foot below the ground
};

class FixedHeightController : public Component {
 public:
  void OnCreated() override;
  void OnEveryFrame() override;

  void SetElevationPole(float metres) { _relatedPoleOffsetter->SetElevationPoleHeight(metres); }
  // From the next frame on: options that belong together change one by one, and only the last state is meant.
  void SetFixedHeightState(FixedHeightState state);

  std::function<std::optional<float>()> MeasureHeight;  // metres of the phone above the ground, if it is seen

 private:
  void LowerAsBentDown();

  std::unique_ptr<RelatedUserHeightOffsetter> _relatedUserHeightOffsetter;
  std::unique_ptr<RelatedPoleOffsetter> _relatedPoleOffsetter;
  AbstractSceneHeightOffsetter* _currentOffsetter = nullptr;  // one of the two, or none
  bool _isBeginning = false;
};

}  // namespace plom
