// Chooses the kind, depth and diameter of the pit, in an upright and a lying variant.
#pragma once

#include "ApplicationOptions.h"
#include "PitViewConfiguration.h"
#include "PointerGesture.h"
#include "Slider.h"
#include "SwitchableOrientationController.h"
#include "Toggle.h"
#include "TypedEvents.h"

namespace plom {

using PitViewTypeEnumEvent = Event<PitViewType>;

class PitViewTypeToggle : public Component {
 public:
  PitViewType Type{};
  Ref<Toggle> ToggleButton;
  PitViewTypeEnumEvent SetPitViewTypeRequested;  // when it is switched on
  void OnCreated() override;
};

// "9.9m", "12m" or "10'".
std::string SliderValueText(float metres, MeasurementSystem system);

class SliderValueDisplay : public Component {
 public:
  Ref<Slider> Source;
  Ref<TextGraphic> Text;
  void SetMeasurementSystem(MeasurementSystem system);
  void OnCreated() override;

 private:
  void Show();
  MeasurementSystem _system = MeasurementSystem::Metric;
};

class PitViewMenuController : public Component {
 public:
  Ref<Slider> DepthSlider, DiameterSlider;
  PitViewTypeEnumEvent PitViewTypeChanged;
  FloatEvent DepthValueChanged, DiameterValueChanged;

  void Initialize(float depth, float diameter, PitViewType initialType);
  void SetMeasurementSystem(MeasurementSystem system);
  void Show() { Object().SetActive(true); }
  void Hide() { Object().SetActive(false); }

  void OnCreated() override;
};

class PitViewConfigurationMenuDispatcher : public Component {
 public:
  Ref<PointerGesture> SceneGesture;  // a release over the scene moves the pit
  Ref<SwitchableOrientationController> Orientation;
  Event<> OnConfigurationFinished, OnPitViewMovementRequested;
  PitViewTypeEnumEvent PitViewTypeChanged;

  void Initialize(PitViewType initialType);
  void SetMeasurementSystem(MeasurementSystem system);
  void DoneButtonClicked() { OnConfigurationFinished.Invoke(); }

  void OnCreated() override;

 private:
  void SetUpMenu();

  Ref<ScenePit> _pit;
  Ref<PitViewMenuController> _activeMenu;
  MeasurementSystem _system = MeasurementSystem::Metric;
  PitViewType _lastType{};
};

void BuildPitViewConfigurationMenu(SceneObject& root);

}  // namespace plom
