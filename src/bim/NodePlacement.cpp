/*
 * Creates the scene object that holds a node's meshes, and equips single elements with what they
 * need to be selected. Both functions choose the parent with FindNodeParent(), so an element's
 * indicator refers to the same container below which its node was placed. Nodes with absolute
 * altitude are measured from the ellipsoid, the others from the landscape.
 */
#include "NodePlacement.h"

#include "GpsUtils.h"
#include "Highlighters.h"
#include "MeshCollider.h"
#include "OnSurface.h"
#include "PlacemarkIndicators.h"
#include "PlacemarkMobileClicker.h"

namespace plom {
namespace {

SceneObject& FindNodeParent(const BimNodeViewModel& node, const ISceneManager& scene) {
  return node.AltitudeMode == AltitudeMode::Absolute ? scene.GetEllipsoidalBimContainer()
                                                     : scene.GetLandscapeRelatedBimContainer();
}

Vector3 ScenePositionOf(const BimNodeViewModel& node, const GeoCoordinate& origin) {
  const Enu nodeOffset = GpsUtils::GeodeticToScene(node.Origin, origin.IgnoreAltitude());
  // The scene's y axis points up and its z axis north: 3 east, 4 north and 5 up become (3, 5, 4).
  return {nodeOffset.East, nodeOffset.Up, nodeOffset.North};
}

}  // namespace

Ref<SceneObject> CreateNodeContainer(const BimNodeViewModel& node, ISceneManager& scene,
                                     const IUserLocationManager& locationManager, bool isLayerActive) {
  SceneObject& nodeParent = FindNodeParent(node, scene);
  HeightReference heightReference{&nodeParent, &scene.GetEllipsoid()};
  // Heights above the landscape also need the signal that the surface mode has changed, and the
  // height of flat ground.
  if (node.AltitudeMode != AltitudeMode::Absolute)
    heightReference = {&nodeParent, &scene.GetLandscape(), &scene.GetOnSurfaceModeChanged(),
                       scene.GetFlatGroundHeight()};

  const auto nodeContainer = SceneObject::Create(node.CompositeId, &nodeParent);
  nodeContainer->SetActive(isLayerActive);
  nodeContainer->SetLocalPosition(ScenePositionOf(node, locationManager.GetOriginLocation()));
  if (node.Metadata && node.Metadata->Orientation) {
    const auto [pitch, roll, yaw] = *node.Metadata->Orientation;
    // The scene turns around x, y and z, so yaw comes second and roll last with its sign reversed:
    // pitch 10, roll 20 and yaw 30 become (10, 30, -20).
    nodeContainer->SetLocalEuler({pitch, yaw, -roll});
  }
  nodeContainer->Add<OnSurfaceObject>().Init(node.Origin.Altitude, heightReference);
  return nodeContainer;
}

void SceneInteractionConfigurator::SetupInteraction(SceneObject& element, const std::string& elementId,
                                                    const BimNodeViewModel& node) const {
  element.Add<MeshCollider>();
  const auto placemark = std::make_shared<PlacemarkBaseDataViewModel>();
  placemark->Id = placemark->Title = elementId;
  placemark->ExternalId = node.CompositeId;
  if (node.Metadata) placemark->LayerName = node.Metadata->CategoryName;
  placemark->GeometryType = GeometryType::Mesh;

  auto& placemarkController = element.Add<PlacemarkController>();
  placemarkController.PlacemarkViewModel = placemark;
  placemarkController.Highlighter = std::make_shared<StubHighlighter>();
  // Unlike the other components, a clicker may already be there and is then reused.
  element.GetOrAdd<PlacemarkMobileClicker>().PlacemarkController = &placemarkController;
  element.Add<AreaPlacemarkIndicatorController>().Init(element, placemark, *CursorState, FindNodeParent(node, *Scene),
                                                       false, true);
}

}  // namespace plom
