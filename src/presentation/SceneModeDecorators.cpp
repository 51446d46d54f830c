/*
 * Applies a scene mode to one placemark in two steps. SetVisibilityForMode first switches the
 * object and its mark, in the same way for points, lines and areas. The decorator then chooses the
 * look of the mark. Both steps ask IsObjectShown, so the look fits the visibility of the object.
 * The decorators have no state, so one static instance of each serves all placemarks.
 */
#include "SceneModeDecorators.h"

#include "ManholeProjectionDecorator.h"
#include "PlacemarkObjectController.h"
#include "ProjectionRenderer.h"

namespace plom {
namespace {

bool IsObjectShown(const PlacemarkRef& placemark, SceneMode mode) {
  return mode != SceneMode::ProjectionsOnly && !(mode == SceneMode::Projections && placemark.IsUnderground());
}

void SetVisibilityForMode(const PlacemarkRef& placemark, SceneMode mode) {
  const bool isObjectShown = IsObjectShown(placemark, mode);
  // Records the wanted state even if the placemark is highlighted, in which case the object itself
  // is not switched below.
  placemark.PlacemarkController->IsShowAfterUndohighlight = isObjectShown;
  placemark.PlacemarkProjection->SetActive(mode != SceneMode::Infrastructure);

  SceneObject& container = *placemark.PlacemarkContainer;
  auto* focusController = container.Get<PlacemarkObjectController>();
  // The container has this controller just while the object is hidden. Looking for it first
  // prevents a second one if the same mode is applied again.
  if (isObjectShown && focusController) DestroyNow(Ref<Component>(focusController));
  if (!isObjectShown && !focusController) container.Add<PlacemarkObjectController>();
  if (!placemark.IsHighlighted()) placemark.Placemark().SetActive(isObjectShown);
}

}  // namespace

void PointObjectDecorator::DecorateObject(const PlacemarkRef& placemark, SceneMode mode) const {
  SetVisibilityForMode(placemark, mode);
  auto* manholeMark = placemark.PlacemarkProjection->Get<ManholeProjectionDecorator>();
  if (!manholeMark) return;
  if (!IsObjectShown(placemark, mode))
    manholeMark->SetActiveManholeSpecializedProjection();
  else if (mode == SceneMode::SmartProjections || mode == SceneMode::Infrastructure)
    manholeMark->SetActiveOriginPointProjection();
}

void LineObjectDecorator::DecorateObject(const PlacemarkRef& placemark, SceneMode mode) const {
  SetVisibilityForMode(placemark, mode);
  auto* mark = placemark.PlacemarkProjection->Get<ProjectionRenderer>();
  if (!mark) return;  // if the loader of the line or area has failed, the mark is that of a point
  if (mode == SceneMode::Visible)
    mark->SetShader(ShaderOf(RenderMode::TransparentMode));
  else if (mode == SceneMode::SmartProjections || !IsObjectShown(placemark, mode))
    mark->SetShader("Projection");
}

const ISceneModeObjectDecorator* SceneModeDecoratorOf(const PlacemarkBaseDataViewModel& placemark) {
  static const PointObjectDecorator pointDecorator;
  static const LineObjectDecorator lineDecorator;
  static const AreaObjectDecorator areaDecorator;
  // A record without geometry is treated as a point, so this is tested before the other types.
  if (placemark.IsGeometryEmpty() || placemark.IsPoint()) return &pointDecorator;
  if (placemark.IsLine()) return &lineDecorator;
  return placemark.IsArea() ? &areaDecorator : nullptr;
}

}  // namespace plom
