// Tells beside the cursor how far away the thing under it is, and how deep it lies.
#pragma once

#include "ApplicationOptions.h"
#include "Graphics2d.h"
#include "ICursorState.h"

namespace plom {

// One place for both lines.
class PlacemarkInfoController : public Component {
 public:
  Ref<TextGraphic> DistanceLabel, DistanceText, DepthLabel, DepthValue;
  Ref<SceneObject> DistanceContainer, DepthContainer;

  // A line without text is hidden, and the whole panel with both.
  void ShowInfo(const std::string& distance, const std::string& depth, const std::string& depthLabelText);
  void Hide() { ShowInfo("", "", ""); }
};

class PlacemarkInformationHUDController : public Component {
 public:
  Ref<PlacemarkInfoController> InfoAbove, InfoUnder;

  void Init(const Ref<ICursorState>& cursorState, MeasurementSystem measurementSystem,
            DepthIndicatorsType depthIndicatorsType, CalloutState state);
  void UpdateCursoreState(CalloutState state);  // under the cursor unless a bubble is there
  void UpdateTranslateCursorInfo();
  void Show() const;
  void Hide() const;

  void OnCreated() override { UpdateTranslateCursorInfo(); }
  void OnEndOfFrame() override;

 private:
  std::optional<double> GetDepth() const;
  std::optional<double> GetDataForPlacemark() const;

  std::string _depthPositiveValue, _depthNegativeValue;
  Ref<ICursorState> _cursorState;
  Ref<PlacemarkInfoController> _currentPlacemarkInfo;
  MeasurementSystem _measurementSystem = MeasurementSystem::Metric;
  DepthIndicatorsType _depthIndicatorsType = DepthIndicatorsType::None;
};

void BuildPlacemarkInformationHUD(SceneObject& root);

}  // namespace plom
