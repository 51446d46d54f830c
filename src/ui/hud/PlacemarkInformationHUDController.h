// Shows the distance and the depth of the object under the cursor, in a panel above or below the cursor.
#pragma once

#include "ApplicationOptions.h"
#include "Graphics2d.h"
#include "ICursorState.h"

namespace plom {

// A panel with a row for the distance and a row for the depth.
class PlacemarkInfoController : public Component {
 public:
  Ref<TextGraphic> DistanceLabel, DistanceText, DepthLabel, DepthValue;
  Ref<SceneObject> DistanceContainer, DepthContainer;  // each contains a label and its value

  // Hides a row without a value. Hides the panel if both rows have no value.
  void ShowInfo(const std::string& distance, const std::string& depth, const std::string& depthLabelText);
  void Hide() { ShowInfo("", "", ""); }
};

class PlacemarkInformationHUDController : public Component {
 public:
  Ref<PlacemarkInfoController> PanelAboveCursor, PanelBelowCursor;

  void Init(const Ref<ICursorState>& cursorState, MeasurementSystem measurementSystem,
            DepthIndicatorsType depthIndicatorsType, CalloutState state);
  // Chooses the panel above or below the cursor, so that the bubble for this callout option does not cover the panel.
  void UpdateCursoreState(CalloutState state);
  void UpdateTranslateCursorInfo();  // shows the labels in the current language
  void Show() const;
  void Hide() const;

  void OnCreated() override { UpdateTranslateCursorInfo(); }
  void OnEndOfFrame() override;

 private:
  // Return metres above the ground or, with DepthAttribute, the height in the record. Absent if no depth is shown.
  std::optional<double> GetDepth() const;
  std::optional<double> GetDataForPlacemark() const;

  std::string _depthPositiveValue, _depthNegativeValue;  // labels for objects above and below the ground
  Ref<ICursorState> _cursorState;
  Ref<PlacemarkInfoController> _currentPlacemarkInfo;  // the panel in use
  MeasurementSystem _measurementSystem = MeasurementSystem::Metric;
  DepthIndicatorsType _depthIndicatorsType = DepthIndicatorsType::None;
};

void BuildPlacemarkInformationHUD(SceneObject& root);

}  // namespace plom
