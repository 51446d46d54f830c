// The bubble of an open pit view. It shows the pit's size, and has buttons to change and to close the view.
#pragma once

#include "Graphics2d.h"
#include "IPitViewBubble.h"
#include "PitViewConfiguration.h"

namespace plom {

class PitViewBubbleController : public Component, public IPitViewBubble {
 public:
  Ref<TextGraphic> PitViewSizeValues;

  void Show(const ICursorState&) override { Visible(true); }
  void Hide() override { Visible(false); }
  void Visible(bool state) override { Object().SetActive(state); }
  void SetMeasurementSystem(MeasurementSystem system) override;
  void CloseButtonClicked() { OnCloseButtonClicked.Invoke(); }
  void PitViewConfigurationButtonClicked() { OnPitViewConfigurationRequested.Invoke(); }

  void OnCreated() override;
  void OnEveryFrame() override;

 private:
  void ShowPitSize();

  Ref<ScenePit> _pit;
  MeasurementSystem _measurementSystem = MeasurementSystem::Metric;
  PitViewConfiguration _displayedConfiguration;
};

// Returns the diameter and the depth in the user's language, such as "2.0m x 3.0m" or "6.6' x 9.8'".
std::string PitSizeText(const PitViewConfiguration& pit, MeasurementSystem system);

void BuildPitViewBubble(SceneObject& root);

}  // namespace plom
