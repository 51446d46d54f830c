// Components that show the depth of a placemark while the user aims at it or at its mark on the ground. While the user
// aims at the placemark itself, they also show its outline. The depth of a pipe or cable is that of its top, the depth
// of a manhole that of its bottom. Placemarks without a recorded height show no depth.
#pragma once

#include "HoverHelper.h"
#include "ICursorState.h"
#include "IDepthIndicator.h"
#include "PlacemarkRef.h"

namespace plom {

class ISceneManager;

class AbstractPlacemarkIndicatorController : public Component, public IIndicatorController, public IFocusListener {
 public:
  bool IsProjection = false;             // this component is on the mark, not on the object
  bool ContainsFocusIndication = false;  // aiming at this component's object shows its outline
  Ref<SceneObject> Placemark;            // the object, even if this component is on the mark
  PlacemarkPtr PlacemarkVM;
  Ref<ICursorState> CursorState;
  Ref<SceneObject> SceneRootContainer;  // parent of the depth bar

  void Init(SceneObject& placemark, PlacemarkPtr record, ICursorState& cursorState, SceneObject& sceneRootContainer,
            bool isProjection, bool containsFocusIndication);
  std::optional<double> GetDepth() const override;

  void OnFocusEnter() override;
  void OnFocusExit() override;

  void OnCreated() override;
  void OnEveryFrame() override;
  void OnDisabled() override;
  void CopyTo(Component& copy, const CopyMap& map) const override;

 protected:
  // Returns the position on the placemark where the depth bar starts. If it returns nullopt, the bar does not change.
  virtual std::optional<Vector3> FindPlace() const = 0;
  std::optional<Vector3> PositionUnderCursor() const;
  std::optional<Vector3> DepthMarkerPosition() const;

 private:
  Ref<SceneObject> _depthBar;
};

class PointPlacemarkIndicatorController : public AbstractPlacemarkIndicatorController {
 protected:
  std::optional<Vector3> FindPlace() const override { return DepthMarkerPosition(); }
};

// Indicator of pipes and lines. If the option ProjectionAutosize is on, it also shows their real width on the ground
// after the user has aimed at the mark for one second.
class LinePlacemarkIndicatorController : public AbstractPlacemarkIndicatorController {
 public:
  void OnFocusEnter() override;
  void OnFocusExit() override;

 protected:
  // Returns the top of the line at the cursor, even if the user aims at its side: a digger reaches the top first.
  std::optional<Vector3> FindPlace() const override;

 private:
  void ShowOrHideRealWidth() const;
  void HideRealWidth() const;
};

class AreaPlacemarkIndicatorController : public AbstractPlacemarkIndicatorController {
 protected:
  std::optional<Vector3> FindPlace() const override { return PositionUnderCursor(); }
};

// Indicator of all placemarks that are not a point, line or area, such as models.
class PlacemarkIndicatorController : public AbstractPlacemarkIndicatorController {
 protected:
  std::optional<Vector3> FindPlace() const override;
};

// Adds the indicators to a new placemark. Points, lines and areas also get an OutlineFocusIndicator. showsOutlines is
// the user's option to show outlines.
void AddIndicators(const PlacemarkRef& placemark, ICursorState& cursorState, bool showsOutlines);

}  // namespace plom
