// Keeps the ground as far below the camera as it was when that began, or as the pole with the antenna is high, however
// uneven the ground is that the user walks on.
#pragma once

#include <functional>
#include <memory>
#include <optional>

#include "ISceneFrame.h"
#include "IUserLocationManager.h"

namespace plom {

enum class FixedHeightState { None, RelatedPoleHeight, RelatedUserHeight };

// Brings the ground under the camera to a distance.
class AbstractSceneHeightOffsetter {
 public:
  AbstractSceneHeightOffsetter(ISceneFrame& sceneManager, const IUserLocationManager& userLocationManager)
      : _sceneManager(&sceneManager), _userLocationManager(&userLocationManager) {}
  virtual ~AbstractSceneHeightOffsetter() = default;

  virtual void Reset() {}  // when it begins
  void FixedSceneHeight();

 protected:
  virtual float Distance() const = 0;  // metres
  float UserHeight() const { return _userLocationManager->GetUserHeight(); }
  ISceneFrame& Scene() const { return *_sceneManager; }

 private:
  Ref<ISceneFrame> _sceneManager;
  Ref<const IUserLocationManager> _userLocationManager;
};

// The one that it finds; it follows the setting of the user's height.
class RelatedUserHeightOffsetter : public AbstractSceneHeightOffsetter {
 public:
  using AbstractSceneHeightOffsetter::AbstractSceneHeightOffsetter;
  void Reset() override;

 private:
  float Distance() const override { return UserHeight() + _aboveUserHeight; }
  float _aboveUserHeight = 0;
};

class RelatedPoleOffsetter : public AbstractSceneHeightOffsetter {
 public:
  using AbstractSceneHeightOffsetter::AbstractSceneHeightOffsetter;
  void SetElevationPoleHeight(float metres) { _elevationPoleHeight = metres; }

 private:
  float Distance() const override { return _elevationPoleHeight; }
  float _elevationPoleHeight = 0;
};

class FixedHeightController : public Component {
 public:
  void OnCreated() override;
  void OnEveryFrame() override;

  void SetElevationPole(float metres) { _relatedPoleOffsetter->SetElevationPoleHeight(metres); }
  void SetFixedHeightState(FixedHeightState state);

  std::function<std::optional<float>()> MeasureHeight;  // metres of the phone above the ground, if it is seen

 private:
  bool Begin();  // false while nothing is to be kept, or nobody knows how high the phone is
  void LowerAsBentDown();

  std::unique_ptr<RelatedUserHeightOffsetter> _relatedUserHeightOffsetter;
  std::unique_ptr<RelatedPoleOffsetter> _relatedPoleOffsetter;
  AbstractSceneHeightOffsetter* _currentOffsetter = nullptr;  // one of the two, or none
  bool _isBeginning = false;
};

}  // namespace plom
