// What the scene's info bubble shows while a pit is open: its size, and the ways to change and to close it.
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
  void ShowSize();

  Ref<ScenePit> _pit;
  MeasurementSystem _system = MeasurementSystem::Metric;
  PitViewConfiguration _shown;
};

// "2.0m x 3.0m", "6.6' x 9.8'": diameter and depth, in the user's language.
std::string PitSizeText(const PitViewConfiguration& pit, MeasurementSystem system);

void BuildPitViewBubble(SceneObject& root);

}  // namespace plom
