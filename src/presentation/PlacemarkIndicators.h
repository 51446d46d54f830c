// Show the depth of a placemark and its outline while the user aims at it or at its mark on the ground. They are
// disabled otherwise. The depth of a pipe or cable is that of its top, the depth of a manhole that of its bottom.
// Without a recorded height, no depth is shown.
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
  bool ContainsFocusIndication = false;  // its own object can have an outline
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
  // Returns the position on the placemark where the depth bar starts. With nullopt, the bar does not change.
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

// Indicator of pipes and lines. If the option ProjectionAutosize is on, it also shows their real width after the user
// has aimed at the mark for one second.
class LinePlacemarkIndicatorController : public AbstractPlacemarkIndicatorController {
 public:
  void OnFocusEnter() override;
  void OnFocusExit() override;

 protected:
  // Returns the top of the line even if the user aims at its side: a digger reaches the top first.
  std::optional<Vector3> FindPlace() const override;

 private:
  void UpdateRealWidth() const;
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

// Adds the indicators to a new placemark. Points, lines and areas also get an outline.
void AddIndicators(const PlacemarkRef& placemark, ICursorState& cursorState, bool showsOutlines);

}  // namespace plom
