// What answers to the eye: how deep a placemark lies, and its outline, while the eye rests on it or on its mark on the
// ground. Without the eye they sleep. A pipe or cable is as deep as its top, a manhole as its bottom; what has no
// height on record tells none.
#pragma once

#include "HoverHelper.h"
#include "ICursorState.h"
#include "IDepthIndicator.h"
#include "PlacemarkRef.h"

namespace plom {

class ISceneManager;

class AbstractPlacemarkIndicatorController : public Component, public IIndicatorController, public IFocusListener {
 public:
  bool IsProjection = false;             // it sits on the mark, not on the object
  bool ContainsFocusIndication = false;  // outlines what it sits on
  Ref<SceneObject> Placemark;            // the object, also from its mark
  PlacemarkPtr PlacemarkVM;
  Ref<ICursorState> CursorState;
  Ref<SceneObject> SceneRootContainer;  // holds the bar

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
  // Where the bar stands; none: it stays as it is.
  virtual std::optional<Vector3> FindPlace() const = 0;
  std::optional<Vector3> PlaceUnderCursor() const;
  std::optional<Vector3> PlaceOfMarker() const;

 private:
  Ref<SceneObject> _bar;
};

class PointPlacemarkIndicatorController : public AbstractPlacemarkIndicatorController {
 protected:
  std::optional<Vector3> FindPlace() const override { return PlaceOfMarker(); }
};

// After a second, the mark also shows how wide the pipe or line is.
class LinePlacemarkIndicatorController : public AbstractPlacemarkIndicatorController {
 public:
  void OnFocusEnter() override;
  void OnFocusExit() override;

 protected:
  // On top, wherever on its side the eye rests: a digger comes from there.
  std::optional<Vector3> FindPlace() const override;

 private:
  void UpdateRealWidth() const;
  void HideRealWidth() const;
};

class AreaPlacemarkIndicatorController : public AbstractPlacemarkIndicatorController {
 protected:
  std::optional<Vector3> FindPlace() const override { return PlaceUnderCursor(); }
};

// Of all other kinds.
class PlacemarkIndicatorController : public AbstractPlacemarkIndicatorController {
 protected:
  std::optional<Vector3> FindPlace() const override;
};

// Gives a placemark that has just been built its indicators and its outline.
void AddIndicators(const PlacemarkRef& placemark, ICursorState& cursorState, bool showsOutlines);

}  // namespace plom
