#include "PlacemarkCreationControllers.h"

#include "DataCollectionUtils.h"
#include "Scene.h"
#include "ShownHeights.h"
#include "TellUser.h"
#include "VectorExtensions.h"

namespace plom {
namespace {

TemplateMetaInfoProvider PlaceOf(GnssMode mode, const PlacemarkInitializationViewModel& model) {
  return {mode, model.ReadGnssData, model.InitialPoleHeight, model.InitialPointData.InialLocation};
}

}  // namespace

IPlacemarkCreationController::IPlacemarkCreationController(GnssMode currentGnssMode,
                                                           const PlacemarkInitializationViewModel& initializationModel,
                                                           PointerPlacementController& pointerPlacementController)
    : Place(PlaceOf(currentGnssMode, initializationModel)),
      KeepsOwnHeights(initializationModel.KeepsOwnHeights),
      IsOnRecord(initializationModel.IsOnRecord),
      Placement(&pointerPlacementController) {}

bool IPlacemarkCreationController::KeepsHeight(const std::optional<double>& recorded) const {
  const bool isKnown = KnownHeight(recorded).value_or(0) != 0;  // nothing lies exactly on the ellipsoid
  return KeepsOwnHeights || (IsOnRecord && !isKnown && !Placement->IsHeightGiven());
}

PointCreationController::PointCreationController(GnssMode currentGnssMode,
                                                 const PlacemarkInitializationViewModel& initializationModel,
                                                 PointerPlacementController& pointerPlacementController)
    : IPlacemarkCreationController(currentGnssMode, initializationModel, pointerPlacementController) {
  const IObjectGeometry* geometry = initializationModel.FullDataViewModel->Geometry.get();
  if (const auto* point = dynamic_cast<const PointGeometry*>(geometry)) _recordedHeight = point->Altitude;
  if (const auto& fix = initializationModel.ReadGnssData) DataCollectionUtils::WarnOfPoorFix(*fix);
}

PlacementStrategyType PointCreationController::ChoosePlacementStrategy(const InitialData& initialData) const {
  if (KeepsOwnHeights) return PlacementStrategyType::LandscapeDTM;
  if (initialData.IsExternalGnss) return PlacementStrategyType::EllipsoidalFree;
  return initialData.IsAbsoluteElevation ? PlacementStrategyType::EllipsoidalPlane
                                         : PlacementStrategyType::LandscapeDTM;
}

GeometryDtoPtr PointCreationController::CreateGeometry() const {
  NewPosition position = Place.ActualLocation();
  if (KeepsHeight(_recordedHeight)) position.AltOrNull = _recordedHeight;
  return std::make_shared<PointDto>(position, Place.MetaInfo());
}

LineCreationController::LineCreationController(GnssMode currentGnssMode,
                                               const PlacemarkInitializationViewModel& initializationModel,
                                               Ref<TemplatePointer> pointer,
                                               PointerPlacementController& pointerPlacementController)
    : IPlacemarkCreationController(currentGnssMode, initializationModel, pointerPlacementController),
      _isAbsolute(initializationModel.InitialPointData.IsAbsoluteElevation && !KeepsOwnHeights),
      _isExternal(initializationModel.InitialPointData.IsExternalGnss),
      _record(initializationModel.FullDataViewModel),
      _pointer(std::move(pointer)) {
  if (_record->Geometry && !dynamic_cast<const LineGeometry*>(_record->Geometry.get()))
    throw std::invalid_argument("Invalid geometry for the pipe.");

  const ISceneFrame& scene = SingletonOf<ISceneFrame>();
  SceneObject& container =
      _isAbsolute ? scene.GetEllipsoidalPlacemarksContainer() : scene.GetLandscapeRelatedPlacemarksContainer();
  _renderer = Instantiate(BuildTemplateLine, "TemplateLine", &container)->Get<TemplateLineRenderer>();
  _renderer->Init(_pointer, *pointerPlacementController.TouchArea->Get<PointerGesture>());
  _renderer->PointSelectedEvent.AddListener(this, &LineCreationController::Select);
  AddTemplateVertices(initializationModel.InitialPoleHeight);
  Show(_line);
}

LineCreationController::~LineCreationController() {
  if (_renderer) Destroy(Ref<SceneObject>(&_renderer->Object()));
}

void LineCreationController::AddTemplateVertices(double poleHeight) {
  const auto* line = dynamic_cast<const LineGeometry*>(_record->Geometry.get());
  if (!line) return;
  for (const PointGeometry& point : line->Points) {
    const NewPosition place{point.Latitude, point.Longitude, point.Altitude};
    _line.Vertices.push_back({PointDto(place, PositionMetaInfo{place, poleHeight, false}), {}});
  }
  _line.Active = static_cast<int>(_line.Vertices.size()) - 1;
  PlaceAsRecorded(_line);
}

// A vertex without a height of its own lies between its neighbours, wherever they go.
void LineCreationController::PlaceAsRecorded(Line& line) const {
  const std::vector<double> heights = ShownHeights(*_record, *LineDto::ToLineGeometry(PointsOf(line)));
  for (std::size_t i = 0; i < heights.size(); ++i) {
    const NewPosition& place = line.Vertices[i].Point.GeoCoordinate;
    line.Vertices[i].Position = _renderer->Object().ToLocal(WorldPositionOf({place.Lat, place.Long, heights[i]}));
  }
}

Vector3 LineCreationController::WorldPositionOf(const GeoCoordinate& coordinate) const {
  const ISceneFrame& scene = SingletonOf<ISceneFrame>();
  if (_isAbsolute) return scene.PointOf(coordinate);
  return scene.PointOf({coordinate.Latitude, coordinate.Longitude}) + UP * static_cast<float>(coordinate.Altitude);
}

PlacementStrategyType LineCreationController::ChoosePlacementStrategy(const InitialData&) const {
  if (!_isAbsolute) return PlacementStrategyType::LandscapeDTM;
  return _isExternal ? PlacementStrategyType::EllipsoidalFree : PlacementStrategyType::EllipsoidalPlane;
}

LineCreationController::Vertex LineCreationController::VertexAtPointer() const {
  Vertex vertex{PointDto(Place.ActualLocation(), Place.MetaInfo()), {}};
  vertex.Position = _renderer->Object().ToLocal(_pointer->Position());
  if (!HasActiveVertex()) return vertex;
  const auto& recorded = _line.Vertices[static_cast<std::size_t>(_line.Active)].Point.GeoCoordinate.AltOrNull;
  if (KeepsHeight(recorded)) vertex.Point.GeoCoordinate.AltOrNull = recorded;
  return vertex;
}

void LineCreationController::Show(const Line& line) {
  _line = line;
  std::vector<Vector3> points;
  for (const Vertex& vertex : _line.Vertices) points.push_back(vertex.Position);
  _renderer->Show(std::move(points), _line.Active);
  LineShown.Invoke();
}

void LineCreationController::Edit(Line line) {
  const Line before = _line;
  _isEdited = true;
  if (IsOnRecord) PlaceAsRecorded(line);
  Show(line);
  LineEditionEvent.Invoke({[this, line] { Show(line); }, [this, before] { Show(before); }});
}

void LineCreationController::AddPointRequest() {
  Placement->CatchUp();
  Line line = _line;
  const bool isFirst = line.Vertices.empty();
  line.Vertices.insert(line.Vertices.begin() + ++line.Active, VertexAtPointer());
  isFirst && !_isEdited ? Show(line) : Edit(line);  // the very first one cannot be undone
  Placement->FollowUser();
  TellUser(NotificationType::Info, isFirst ? "Placement/first_point" : "Placement/point_added");
}

void LineCreationController::MoveSelectedPointRequested() {
  if (!HasActiveVertex()) return;
  Placement->CatchUp();
  Line line = _line;
  line.Vertices[static_cast<std::size_t>(line.Active)] = VertexAtPointer();
  Edit(line);
  Placement->FollowUser();
  TellUser(NotificationType::Info, "Placement/point_updated");
}

void LineCreationController::DeleteSelectedPointRequested() {
  if (!HasActiveVertex()) return;
  Line line = _line;
  line.Vertices.erase(line.Vertices.begin() + line.Active);
  line.Active = static_cast<int>(line.Vertices.size()) - 1;
  Edit(line);
}

void LineCreationController::Select(int vertex) {
  Line line = _line;
  line.Active = vertex;
  Show(line);
  // A vertex that is moved keeps its height above the ground, unless it comes to a fix.
  if (!_isAbsolute || IsAtFix()) return;
  const Vector3 position = _renderer->Object().ToWorld(line.Vertices[static_cast<std::size_t>(vertex)].Position);
  Placement->SetHeightAboveGround(SingletonOf<ISceneFrame>().HeightAboveTrueGround(position));
}

GeometryDtoPtr LineCreationController::CreateGeometry() const {
  if (_line.Vertices.size() < 2) return nullptr;
  return std::make_shared<LineDto>(PointsOf(_line));
}

std::vector<PointDto> LineCreationController::PointsOf(const Line& line) {
  std::vector<PointDto> points;
  for (const Vertex& vertex : line.Vertices) points.push_back(vertex.Point);
  return points;
}

}  // namespace plom
