/*
 * Turns a record into scene objects in a fixed order: a loader chosen by type creates the shapes,
 * then the builder puts them under the scene's containers, connects them to their controller,
 * measures them and applies the current display settings. Initialize() must run before any
 * building or checking, because it sets the scene manager and the loaders. If a type's own loader
 * fails, the default loader gets a second try. The terrain count and ellipsoid height stored at
 * the build are what IsHeightUpToDate() later compares with the scene.
 */
#include "PlacemarkBuilder.h"

#include "Highlighters.h"
#include "HorizontalBounds.h"
#include "LineLoaders.h"
#include "LogManager.h"
#include "PlacemarkDisplay.h"
#include "PlacemarkIndicators.h"
#include "PlacemarkMobileClicker.h"
#include "PointLoaders.h"
#include "Scene.h"
#include "VertexRenderer.h"

namespace plom {
namespace {

// Parts find each other by name: the first one creates the container, and later parts with the
// same name get it back. For example, parts named "12" share "12_Container". Only one root is
// searched, so the name must be the same for all parts.
SceneObject& GetOrCreateSharedContainer(const SceneObject& part, SceneObject& root) {
  const std::string name = part.Name() + "_Container";
  SceneObject* existingContainer = root.FindChild(name);
  return existingContainer ? *existingContainer : *SceneObject::Create(name, &root);
}

// True if the record has no object type, or if it is a point without a point type. The loader writes the missing type
// into such a record, so it must get a copy.
bool IsTypeIncomplete(const PlacemarkBaseDataViewModel& record) {
  // The cast also gives null if ObjectTypeData itself is null, so a point without any type data
  // counts as incomplete.
  return record.ObjectType == ObjectType::Unknown ||
         (record.ObjectType == ObjectType::Point &&
          !dynamic_cast<const PointDataViewModel*>(record.ObjectTypeData.get()));
}

}  // namespace

PlacemarkBuilder::PlacemarkBuilder() : _log(LogManager::GetLogger<PlacemarkBuilder>()) {}

void PlacemarkBuilder::Initialize(ISceneManager& sceneManager, ICursorState& cursorState) {
  _sceneManager = &sceneManager;
  _cursorState = &cursorState;
  _loaders[ObjectType::Unknown] = std::make_unique<UnknownLoader>(*_sceneManager);
  _loaders[ObjectType::Point] = std::make_unique<ThreeDimensionalObjectLoader>(*_sceneManager);
  _loaders[ObjectType::Area] = std::make_unique<AreaLoader>(*_sceneManager);
  // Stays outside the map, so that a type without a loader of its own is noticed and logged before
  // this one is used.
  _defaultLoader = std::make_unique<DefaultLoader>(*_sceneManager);
  _loaders[ObjectType::Line] = std::make_unique<PipeObjectLoader>(*_sceneManager);
}

PlacemarkRefPtr PlacemarkBuilder::Build(const PlacemarkPtr& record, const GeoCoordinate& origin,
                                        bool isPartOfMultiGeometry, bool highlightsPlaceholders) const {
  const PlacemarkPtr recordForLoader =
      IsTypeIncomplete(*record) ? std::make_shared<PlacemarkBaseDataViewModel>(*record) : record;
  const PlacemarkRefPtr builtPlacemark =
      BuildOrCreatePlaceholder(recordForLoader, origin, isPartOfMultiGeometry, highlightsPlaceholders);
  // The caller's own record, even if the loader worked on a copy and PlacemarkViewModel therefore
  // points to that copy.
  if (builtPlacemark) builtPlacemark->OriginalRecord = record;
  return builtPlacemark;
}

PlacemarkRefPtr PlacemarkBuilder::BuildOrCreatePlaceholder(const PlacemarkPtr& record, const GeoCoordinate& origin,
                                                           bool isPartOfMultiGeometry,
                                                           bool highlightsPlaceholders) const {
  // Such a point has the object type Point, but must go to the loader for unknown types instead of
  // the one for points.
  const bool isPointOfUnknownType =
      record->ObjectTypeData && record->ObjectTypeData->IsPointOfType(PointSubtype::Unknown);
  const auto loader = _loaders.find(isPointOfUnknownType ? ObjectType::Unknown : record->ObjectType);
  if (loader == _loaders.end()) {
    _log->LogWarningFormat(
        "Can't detect loader for placemarkViewModel with domain type {0} and id {1}, default loader will be used.",
        record->ObjectType, record->Id);
    // Here the default loader is the first choice and not a substitute, so the result is not
    // coloured red, whatever highlightsPlaceholders says.
    return BuildWithLoader(*_defaultLoader, record, origin, isPartOfMultiGeometry);
  }
  if (const PlacemarkRefPtr builtPlacemark = BuildWithLoader(*loader->second, record, origin, isPartOfMultiGeometry))
    return builtPlacemark;
  // Reached if the type's loader threw an exception or returned no container, because
  // BuildWithLoader() returns null for both.
  const PlacemarkRefPtr placeholder = BuildWithLoader(*_defaultLoader, record, origin, isPartOfMultiGeometry);
  if (placeholder && highlightsPlaceholders)
    placeholder->PlacemarkContainer->GetInChildren<Renderer>(true)->OwnMaterial().SetMainColour({1, 0, 0, 1});
  return placeholder;
}

PlacemarkRefPtr PlacemarkBuilder::BuildWithLoader(PlacemarkLoader& loader, const PlacemarkPtr& record,
                                                  const GeoCoordinate& origin, bool isPartOfMultiGeometry) const {
  // Marks where the loader's new root objects start, so that a failure can remove them. With 12
  // root objects before the load and 14 at the exception, those at the indices 12 and 13 are
  // destroyed. This relies on new objects being listed last.
  const std::size_t previousRootObjectCount = RootObjects().size();
  try {
    const LoadedPlacemarkParts parts = loader.Load(record, origin);
    if (!parts.PlacemarkContainer) return nullptr;
    const bool isHeightAbsolute = loader.IsAbsoluteElevation(*record);
    SceneObject& placemarksRoot = isHeightAbsolute ? _sceneManager->GetEllipsoidalPlacemarksContainer()
                                                   : _sceneManager->GetLandscapeRelatedPlacemarksContainer();
    // The loader's local placement is kept, so its coordinates count relative to the new parent.
    // Moving the parts comes before measuring, which needs their final place.
    parts.PlacemarkContainer->SetParent(isPartOfMultiGeometry
                                            ? &GetOrCreateSharedContainer(*parts.PlacemarkContainer, placemarksRoot)
                                            : &placemarksRoot,
                                        Keep::LocalPlacement);
    parts.Projection->SetParent(&_sceneManager->GetProjectionsContainer(), Keep::LocalPlacement);

    auto& controller = *parts.PlacemarkContainer->GetInChildren<PlacemarkController>(true);
    controller.PlacemarkViewModel = record;
    controller.Highlighter = CreateHighlighter(record->ObjectType);
    // The mark and the object share one controller, so a tap on either concerns the same
    // placemark.
    for (SceneObject* clickableObject : {&*parts.Projection, &controller.Object()})
      clickableObject->GetOrAdd<PlacemarkMobileClicker>().PlacemarkController = &controller;
    const auto builtPlacemark =
        std::make_shared<PlacemarkRef>(parts.PlacemarkContainer, parts.Projection, isHeightAbsolute, &placemarksRoot);
    builtPlacemark->Extent = HorizontalBounds(builtPlacemark->Placemark(), placemarksRoot);
    // These two values record the state of the terrain and the ellipsoid at the build.
    // IsHeightUpToDate() compares them with the current state.
    builtPlacemark->PointCountWithoutTerrain = CountPointsWithoutTerrain(*builtPlacemark);
    builtPlacemark->EllipsoidAboveGround = _sceneManager->EllipsoidAboveTerrain();
    AddIndicators(*builtPlacemark, *_cursorState, _sceneManager->AreOutlinesShown());
    ApplyDisplaySettings(*builtPlacemark);
    return builtPlacemark;
  } catch (...) {
    _log->LogException(std::current_exception());
    const std::vector<SceneObject*> rootObjects = RootObjects();
    for (std::size_t i = previousRootObjectCount; i < rootObjects.size(); ++i)
      Destroy(Ref<SceneObject>(rootObjects[i]));
    return nullptr;
  }
}

void PlacemarkBuilder::ApplyDisplaySettings(const PlacemarkRef& placemark) const {
  const SceneMode sceneMode = _sceneManager->GetCurrentProjectionsMode();
  // A setting is applied only if it differs from the one that a newly built placemark is taken to
  // have, which saves work for each placemark.
  if (sceneMode != SceneMode::SmartProjections) ApplySceneMode(placemark, sceneMode);
  const ProjectionType projectionType = _sceneManager->GetCurrentProjectionType();
  if (projectionType != ProjectionType::Dashed) ApplyProjectionType(placemark, projectionType);
  const SurfaceShadingType shading = _sceneManager->GetCurrentSurfaceShadingType();
  if (shading != SurfaceShadingType::Plain) ApplySurfaceShading(placemark, shading);
  // Must come after the surface shading, because both set the shader of an area. In this order the
  // render mode wins; in the other, the shading would replace it.
  if (RenderMode != plom::RenderMode::TransparentMode) ApplyCurrentRenderMode(placemark);
}

void PlacemarkBuilder::ApplyCurrentRenderMode(const PlacemarkRef& placemark) const {
  if (!IsRenderModeJustForUnderground || placemark.IsUnderground())
    ApplyRenderMode(placemark, RenderMode, _sceneManager->GetCurrentSurfaceShadingType());
}

bool PlacemarkBuilder::IsHeightUpToDate(const PlacemarkRef& placemark) const {
  if (!placemark.PlacemarkContainer || IsAbsoluteHeightOutOfDate(placemark, _sceneManager->EllipsoidAboveTerrain()))
    return false;
  // Every checked point had terrain at the build, so terrain that is loaded later cannot change
  // the result.
  if (placemark.PointCountWithoutTerrain == 0) return true;
  // If terrain was missing, the depth of an object with an absolute height is unknown, so the object is always built
  // again.
  return !placemark.IsAbsoluteElevation && placemark.PointCountWithoutTerrain == CountPointsWithoutTerrain(placemark);
}

// Ignores small changes of the ellipsoid's height. Otherwise, all pipes with an absolute height would be built again
// every few seconds while a receiver corrects the heights.
bool PlacemarkBuilder::IsAbsoluteHeightOutOfDate(const PlacemarkRef& placemark, float ellipsoidHeight) {
  // The change is measured from the height at the build, so slow drift adds up. With 30.0 m at the
  // build, 30.15 m is still accepted, but 30.3 m is not.
  constexpr float MAX_HEIGHT_CHANGE = 0.2f;  // metres
  return std::abs(placemark.EllipsoidAboveGround - ellipsoidHeight) > MAX_HEIGHT_CHANGE &&
         placemark.PlacemarkViewModel->AltitudeMode == AltitudeMode::Absolute;
}

// Checks at most 100 vertices of a line or an area, because a shoreline has thousands.
int PlacemarkBuilder::CountPointsWithoutTerrain(const PlacemarkRef& placemark) const {
  constexpr std::size_t MAX_CHECKED_VERTICES = 100;
  const SceneObject& placemarkObject = placemark.Placemark();
  const auto* vertexRenderer = placemarkObject.Get<VertexRenderer>();
  // An object without a vertex renderer is checked at one point, its own origin.
  std::vector<Vector3> vertices = vertexRenderer ? vertexRenderer->Vertices() : std::vector{Vector3(0)};
  int pointCountWithoutTerrain = 0;
  // The step grows with the vertex count: 99 vertices give step 1 and are all checked, while 250
  // give step 3 and 84 checks. The same shape gives the same sample each time, so two counts can
  // be compared.
  for (std::size_t i = 0; i < vertices.size(); i += 1 + vertices.size() / MAX_CHECKED_VERTICES)
    if (!_sceneManager->GetLandscape().FindSurfacePoint(placemarkObject.ToWorld(vertices[i])))
      ++pointCountWithoutTerrain;
  return pointCountWithoutTerrain;
}

}  // namespace plom
