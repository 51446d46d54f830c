// Keeps the scene's ground at a fixed distance below the camera, even if the real ground is uneven. The distance is the
// user's height or the height of the pole that carries the antenna.
#pragma once

#include <functional>
#include <memory>
#include <optional>

#include "ISceneReferenceFrame.h"
#include "IUserLocationManager.h"

namespace plom {

// Which distance from the camera down to the ground is fixed: none, the height of the pole, or the user's height.
enum class FixedHeightState { None, RelatedPoleHeight, RelatedUserHeight };

// Base class of the modes. Lifts or lowers the scene so that the ground is at a fixed distance below the camera.
class AbstractSceneHeightOffsetter {
 public:
  AbstractSceneHeightOffsetter(ISceneReferenceFrame& sceneManager, IUserLocationManager& userLocationManager)
      : _sceneManager(&sceneManager), _userLocationManager(&userLocationManager) {}
  virtual ~AbstractSceneHeightOffsetter() = default;

  virtual void Reset() {}   // called each time this mode starts
  void FixedSceneHeight();  // moves the ground to FixedCameraHeight() below the camera

 protected:
  virtual float FixedCameraHeight() const = 0;  // from the camera down to the ground, in metres
  IUserLocationManager& GetLocationManager() const { return *_userLocationManager; }
  ISceneReferenceFrame& Scene() const { return *_sceneManager; }

 private:
  Ref<ISceneReferenceFrame> _sceneManager;
  Ref<IUserLocationManager> _userLocationManager;
};

// Keeps the ground at the user's height below the camera. When this mode starts, it sets the user's height to the
// camera's height above the ground. The next load of the scene uses this height, too.
class RelatedUserHeightOffsetter : public AbstractSceneHeightOffsetter {
 public:
  using AbstractSceneHeightOffsetter::AbstractSceneHeightOffsetter;
  void Reset() override;

 private:
  float FixedCameraHeight() const override { return GetLocationManager().GetUserHeight(); }
};

class RelatedPoleOffsetter : public AbstractSceneHeightOffsetter {
 public:
  using AbstractSceneHeightOffsetter::AbstractSceneHeightOffsetter;
  void SetElevationPoleHeight(float metres) { _elevationPoleHeight = metres; }
  // Measures how deep the pole stands in a trench, for example on an exposed pipe. phoneHeight is the phone's height
  // above the ground in metres. In a trench, it is less than the height of the pole.
  void UpdateTrenchDepth(float phoneHeight);
  void Reset() override { _trenchDepth = 0; }

 private:
  float FixedCameraHeight() const override { return _elevationPoleHeight - _trenchDepth; }
  float _elevationPoleHeight = 0;
  float _trenchDepth = 0;  // metres from the ground down to the pole's foot
};

class FixedHeightController : public Component {
 public:
  void OnCreated() override;
  void OnEveryFrame() override;

  void SetElevationPole(float metres) { _relatedPoleOffsetter->SetElevationPoleHeight(metres); }
  // Sets the mode. The mode starts in the next frame, or as soon as tracking works. If this function is called several
  // times before that, only the last mode starts.
  void SetFixedHeightState(FixedHeightState state);

  // Returns the phone's height above the ground in metres, or nullopt if it cannot be measured.
  std::function<std::optional<float>()> MeasurePhoneHeight;

 private:
  void LowerEllipsoidalRoot();

  std::unique_ptr<RelatedUserHeightOffsetter> _relatedUserHeightOffsetter;
  std::unique_ptr<RelatedPoleOffsetter> _relatedPoleOffsetter;
  AbstractSceneHeightOffsetter* _currentOffsetter = nullptr;  // the active one of the two offsetters above, or null
  bool _isModeStartPending = false;
};

}  // namespace plom
