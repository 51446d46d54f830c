#include "SceneModeDecorators.h"

#include "ManholeProjectionDecorator.h"
#include "PlacemarkObjectController.h"
#include "ProjectionRenderer.h"

namespace plom {
namespace {

bool IsObjectShown(const PlacemarkRef& placemark, SceneMode mode) {
  return mode != SceneMode::ProjectionsOnly && !(mode == SceneMode::Projections && placemark.IsUnderground());
}

void ShowParts(const PlacemarkRef& placemark, SceneMode mode) {
  const bool isShown = IsObjectShown(placemark, mode);
  placemark.PlacemarkController->IsShowAfterUndohighlight = isShown;
  placemark.PlacemarkProjection->SetActive(mode != SceneMode::Infrastructure);

  SceneObject& container = *placemark.PlacemarkContainer;
  auto* focusController = container.Get<PlacemarkObjectController>();
  if (isShown && focusController) DestroyNow(Ref<Component>(focusController));
  if (!isShown && !focusController) container.Add<PlacemarkObjectController>();
  if (!placemark.IsHighlighted()) placemark.Placemark().SetActive(isShown);
}

}  // namespace

void PointObjectDecorator::DecorateObject(const PlacemarkRef& placemark, SceneMode mode) const {
  ShowParts(placemark, mode);
  auto* manhole = placemark.PlacemarkProjection->Get<ManholeProjectionDecorator>();
  if (!manhole) return;
  if (!IsObjectShown(placemark, mode))
    manhole->SetActiveManholeSpecializedProjection();
  else if (mode == SceneMode::SmartProjections || mode == SceneMode::Infrastructure)
    manhole->SetActiveOriginPointProjection();
}

void LineObjectDecorator::DecorateObject(const PlacemarkRef& placemark, SceneMode mode) const {
  ShowParts(placemark, mode);
  auto* mark = placemark.PlacemarkProjection->Get<ProjectionRenderer>();
  if (!mark) return;  // the mark of a ball, which represents a record that could not be built
  if (mode == SceneMode::Visible)
    mark->SetShader(ShaderOf(RenderMode::TransparentMode));
  else if (mode == SceneMode::SmartProjections || !IsObjectShown(placemark, mode))
    mark->SetShader("Projection");
}

const ISceneModeObjectDecorator* DecoratorOf(const PlacemarkBaseDataViewModel& placemark) {
  static const PointObjectDecorator ofPoints;
  static const LineObjectDecorator ofLines;
  static const AreaObjectDecorator ofAreas;
  if (placemark.IsGeometryEmpty() || placemark.IsPoint()) return &ofPoints;
  if (placemark.IsLine()) return &ofLines;
  return placemark.IsArea() ? &ofAreas : nullptr;
}

}  // namespace plom
