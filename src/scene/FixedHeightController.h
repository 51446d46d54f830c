// Keeps the ground as far below the camera as it was when that began, or as the pole with the antenna is high, however
// uneven the ground is that the user walks on.
#pragma once

#include <memory>

#include "ISceneManager.h"
#include "IUserLocationManager.h"

namespace plom {

enum class FixedHeightState { None, RelatedPoleHeight, RelatedUserHeight };

// Brings the terrain under the camera to a distance, which follows the setting of the user's height.
class AbstractSceneHeightOffsetter {
 public:
  AbstractSceneHeightOffsetter(ISceneManager& sceneManager, const IUserLocationManager& userLocationManager)
      : _sceneManager(&sceneManager), _userLocationManager(&userLocationManager) {}
  virtual ~AbstractSceneHeightOffsetter() = default;

  virtual void Reset() = 0;  // when it begins, and when it ends
  void FixedSceneHeight();

 protected:
  // None without terrain under the camera.
  std::optional<float> DistanceToTerrain() const;
  float UserHeight() const { return _userLocationManager->GetUserHeight(); }
  void Keep(std::optional<float> distance);
  ISceneManager& Scene() const { return *_sceneManager; }

 private:
  Ref<ISceneManager> _sceneManager;
  Ref<const IUserLocationManager> _userLocationManager;
  std::optional<float> _currentDelta;  // metres to keep; none until there is terrain to measure
  float _userHeight = 0;
};

class RelatedUserHeightOffsetter : public AbstractSceneHeightOffsetter {
 public:
  using AbstractSceneHeightOffsetter::AbstractSceneHeightOffsetter;
  void Reset() override { Keep(DistanceToTerrain()); }
};

class RelatedPoleOffsetter : public AbstractSceneHeightOffsetter {
 public:
  using AbstractSceneHeightOffsetter::AbstractSceneHeightOffsetter;
  void SetElevationPoleHeight(float metres) { _elevationPoleHeight = metres; }
  // Afterwards the ground lies the user's height below the camera.
  void Reset() override;

 private:
  float _elevationPoleHeight = 0;
};

class FixedHeightController : public Component {
 public:
  void OnCreated() override;
  void OnEveryFrame() override;

  void SetElevationPole(float metres) { _relatedPoleOffsetter->SetElevationPoleHeight(metres); }
  void SetFixedHeightState(FixedHeightState state);

 private:
  std::unique_ptr<RelatedUserHeightOffsetter> _relatedUserHeightOffsetter;
  std::unique_ptr<RelatedPoleOffsetter> _relatedPoleOffsetter;
  AbstractSceneHeightOffsetter* _currentOffsetter = nullptr;  // one of the two, or none
};

}  // namespace plom
