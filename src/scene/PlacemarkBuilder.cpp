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

SceneObject& SharedContainer(const SceneObject& part, SceneObject& root) {
  const std::string name = part.Name() + "_Container";
  SceneObject* existing = root.FindChild(name);
  return existing ? *existing : *SceneObject::Create(name, &root);
}

// True if the record has no object type, or if it is a point without a point type. The loader then writes the missing
// type into the record, so it needs a copy.
bool IsTypeIncomplete(const PlacemarkBaseDataViewModel& record) {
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
  _defaultLoader = std::make_unique<DefaultLoader>(*_sceneManager);
  _loaders[ObjectType::Line] = std::make_unique<PipeObjectLoader>(*_sceneManager);
}

PlacemarkRefPtr PlacemarkBuilder::Build(const PlacemarkPtr& record, const GeoCoordinate& origin, bool isPart,
                                        bool highlightsPlaceholders) const {
  const PlacemarkPtr recordForLoader =
      IsTypeIncomplete(*record) ? std::make_shared<PlacemarkBaseDataViewModel>(*record) : record;
  const PlacemarkRefPtr built = BuildOrCreatePlaceholder(recordForLoader, origin, isPart, highlightsPlaceholders);
  if (built) built->OriginalRecord = record;
  return built;
}

PlacemarkRefPtr PlacemarkBuilder::BuildOrCreatePlaceholder(const PlacemarkPtr& record, const GeoCoordinate& origin,
                                                           bool isPart, bool highlightsPlaceholders) const {
  const bool isUnknownPoint = record->ObjectTypeData && record->ObjectTypeData->IsPointOfType(PointSubtype::Unknown);
  const auto loader = _loaders.find(isUnknownPoint ? ObjectType::Unknown : record->ObjectType);
  if (loader == _loaders.end()) {
    _log->LogWarningFormat(
        "Can't detect loader for placemarkViewModel with domain type {0} and id {1}, default loader will be used.",
        record->ObjectType, record->Id);
    return BuildWithLoader(*_defaultLoader, record, origin, isPart);
  }
  if (const PlacemarkRefPtr built = BuildWithLoader(*loader->second, record, origin, isPart)) return built;
  const PlacemarkRefPtr placeholder = BuildWithLoader(*_defaultLoader, record, origin, isPart);
  if (placeholder && highlightsPlaceholders)
    placeholder->PlacemarkContainer->GetInChildren<Renderer>(true)->OwnMaterial().SetMainColour({1, 0, 0, 1});
  return placeholder;
}

PlacemarkRefPtr PlacemarkBuilder::BuildWithLoader(PlacemarkLoader& loader, const PlacemarkPtr& record,
                                                  const GeoCoordinate& origin, bool isPart) const {
  const std::size_t objectCountBefore = RootObjects().size();
  try {
    const LoadedPlacemarkParts parts = loader.Load(record, origin);
    if (!parts.PlacemarkContainer) return nullptr;
    const bool isAbsolute = loader.IsAbsoluteElevation(*record);
    SceneObject& root = isAbsolute ? _sceneManager->GetEllipsoidalPlacemarksContainer()
                                   : _sceneManager->GetLandscapeRelatedPlacemarksContainer();
    parts.PlacemarkContainer->SetParent(isPart ? &SharedContainer(*parts.PlacemarkContainer, root) : &root,
                                        Keep::LocalPlacement);
    parts.Projection->SetParent(&_sceneManager->GetProjectionsContainer(), Keep::LocalPlacement);

    auto& controller = *parts.PlacemarkContainer->GetInChildren<PlacemarkController>(true);
    controller.PlacemarkViewModel = record;
    controller.Highlighter = CreateHighlighter(record->ObjectType);
    for (SceneObject* part : {&*parts.Projection, &controller.Object()})
      part->GetOrAdd<PlacemarkMobileClicker>().PlacemarkController = &controller;
    const auto builtPlacemark =
        std::make_shared<PlacemarkRef>(parts.PlacemarkContainer, parts.Projection, isAbsolute, &root);
    builtPlacemark->Extent = HorizontalBounds(builtPlacemark->Placemark(), root);
    builtPlacemark->PointsWithoutTerrain = CountPointsWithoutTerrain(*builtPlacemark);
    builtPlacemark->EllipsoidHeight = _sceneManager->EllipsoidAboveTrueGround();
    AddIndicators(*builtPlacemark, *_cursorState, _sceneManager->GetShowOutlines());
    ApplyDisplaySettings(*builtPlacemark);
    return builtPlacemark;
  } catch (...) {
    _log->LogException(std::current_exception());
    const std::vector<SceneObject*> objects = RootObjects();
    for (std::size_t i = objectCountBefore; i < objects.size(); ++i) Destroy(Ref<SceneObject>(objects[i]));
    return nullptr;
  }
}

void PlacemarkBuilder::ApplyDisplaySettings(const PlacemarkRef& placemark) const {
  const SceneMode mode = _sceneManager->GetCurrentProjectionsMode();
  if (mode != SceneMode::SmartProjections) ApplySceneMode(placemark, mode);
  const ProjectionType type = _sceneManager->GetCurrentProjectionType();
  if (type != ProjectionType::Dashed) ApplyProjectionType(placemark, type);
  const SurfaceShadingType shading = _sceneManager->GetCurrentSurfaceShadingType();
  if (shading != SurfaceShadingType::Plain) ApplySurfaceShading(placemark, shading);
  if (RenderMode != plom::RenderMode::TransparentMode) ApplyPresentRenderMode(placemark);
}

void PlacemarkBuilder::ApplyPresentRenderMode(const PlacemarkRef& placemark) const {
  if (!IsRenderModeJustForUnderground || placemark.IsUnderground())
    ApplyRenderMode(placemark, RenderMode, _sceneManager->GetCurrentSurfaceShadingType());
}

bool PlacemarkBuilder::IsHeightUpToDate(const PlacemarkRef& placemark) const {
  if (!placemark.PlacemarkContainer || IsHeightOutOfDate(placemark, _sceneManager->EllipsoidAboveTrueGround()))
    return false;
  if (placemark.PointsWithoutTerrain == 0) return true;
  // An object with an absolute height that was built without terrain has no known depth, so it is built again.
  return !placemark.IsAbsoluteElevation && placemark.PointsWithoutTerrain == CountPointsWithoutTerrain(placemark);
}

// Ignores small changes of the ellipsoid's height. Otherwise, all pipes with an absolute height would be built again
// every few seconds while a receiver corrects the heights.
bool PlacemarkBuilder::IsHeightOutOfDate(const PlacemarkRef& placemark, float ellipsoidHeight) {
  constexpr float MAX_CHANGE = 0.2f;  // metres
  return std::abs(placemark.EllipsoidHeight - ellipsoidHeight) > MAX_CHANGE &&
         placemark.PlacemarkViewModel->AltitudeMode == AltitudeMode::Absolute;
}

// Checks at most 100 vertices of a line or an area, because a shoreline has thousands.
int PlacemarkBuilder::CountPointsWithoutTerrain(const PlacemarkRef& placemark) const {
  constexpr std::size_t MAX_POINTS = 100;
  const SceneObject& object = placemark.Placemark();
  const auto* shape = object.Get<VertexRenderer>();
  std::vector<Vector3> points = shape ? shape->Vertices() : std::vector{Vector3(0)};
  int count = 0;
  for (std::size_t i = 0; i < points.size(); i += 1 + points.size() / MAX_POINTS)
    if (!_sceneManager->GetLandscape().FindSurfacePoint(object.ToWorld(points[i]))) ++count;
  return count;
}

}  // namespace plom
