#include "NodePlacement.h"

#include "GpsUtils.h"
#include "Highlighters.h"
#include "MeshCollider.h"
#include "OnSurface.h"
#include "PlacemarkIndicators.h"
#include "PlacemarkMobileClicker.h"

namespace plom {
namespace {

SceneObject& RootFor(const BimNodeViewModel& node, const ISceneManager& scene) {
  return node.AltitudeMode == AltitudeMode::Absolute ? scene.GetEllipsoidalBimContainer()
                                                     : scene.GetLandscapeRelatedBimContainer();
}

Vector3 PositionOf(const BimNodeViewModel& node, const GeoCoordinate& origin) {
  const Enu offset = GpsUtils::GeodeticToScene(node.Origin, origin.IgnoreAltitude());
  return {offset.East, offset.Up, offset.North};
}

}  // namespace

Ref<SceneObject> CreateNodeContainer(const BimNodeViewModel& node, ISceneManager& scene,
                                     const IUserLocationManager& location, bool isLayerActive) {
  SceneObject& root = RootFor(node, scene);
  HeightReference frame{&root, &scene.GetEllipsoid()};
  if (node.AltitudeMode != AltitudeMode::Absolute)
    frame = {&root, &scene.GetLandscape(), &scene.GetOnSurfaceModeChanged(), scene.GetFlatGroundHeight()};

  const auto container = SceneObject::Create(node.CompositeId, &root);
  container->SetActive(isLayerActive);
  container->SetLocalPosition(PositionOf(node, location.GetOriginLocation()));
  if (node.Metadata && node.Metadata->Orientation) {
    const auto [pitch, roll, yaw] = *node.Metadata->Orientation;
    container->SetLocalEuler({pitch, yaw, -roll});
  }
  container->Add<OnSurfaceObject>().Init(node.Origin.Altitude, frame);
  return container;
}

void SceneInteractionConfigurator::SetupInteraction(SceneObject& element, const std::string& elementId,
                                                    const BimNodeViewModel& node) const {
  element.Add<MeshCollider>();
  const auto record = std::make_shared<PlacemarkBaseDataViewModel>();
  record->Id = record->Title = elementId;
  record->ExternalId = node.CompositeId;
  if (node.Metadata) record->LayerName = node.Metadata->CategoryName;
  record->GeometryType = GeometryType::Mesh;

  auto& controller = element.Add<PlacemarkController>();
  controller.PlacemarkViewModel = record;
  controller.Highlighter = std::make_shared<StubHighlighter>();
  element.GetOrAdd<PlacemarkMobileClicker>().PlacemarkController = &controller;
  element.Add<AreaPlacemarkIndicatorController>().Init(element, record, *CursorState, RootFor(node, *Scene), false,
                                                       true);
}

}  // namespace plom
