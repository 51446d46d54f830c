#include "PlacemarkIndicators.h"

#include "DepthIndicators.h"
#include "ISceneManager.h"
#include "LineLoaders.h"
#include "OutlineFocusIndicator.h"
#include "PointsConfig.h"
#include "RealsizeProjectionFactory.h"
#include "Scene.h"

namespace plom {
namespace {

constexpr const char* REAL_WIDTH = "RealsizeProjection";

const Collider& ColliderOf(SceneObject& placemark) {
  const auto* collider = placemark.GetInChildren<Collider>();
  return collider ? *collider : placemark.Add<MeshCollider>();
}

// Metres from the middle to the edge as it is drawn, where the record knows.
std::optional<float> HalfWidthOf(const PlacemarkBaseDataViewModel& placemark) {
  const auto* line = dynamic_cast<const PlainLineDataViewModel*>(placemark.ObjectTypeData.get());
  if (line && line->Width) return static_cast<float>(std::abs(*line->Width) / 2);
  const auto* pipe = dynamic_cast<const PipeLineDataViewModel*>(placemark.ObjectTypeData.get());
  if (pipe && pipe->Diameter) return PipeObjectLoader::CalculateRadius(*pipe);
  return std::nullopt;
}

// A manhole's cover is its mark on the ground, and a part of it.
bool HasSolidMark(const PlacemarkBaseDataViewModel& placemark) {
  return dynamic_cast<const ManholePointDataViewModel*>(placemark.ObjectTypeData.get());
}

// Whether it is on record how high or deep it is. Nobody digs by a number that nobody has measured.
bool IsHeightKnown(const PlacemarkBaseDataViewModel& placemark) {
  if (placemark.GeometryType == GeometryType::Mesh || PlacemarkLoader::HasAltitude(placemark)) return true;
  if (const auto* area = dynamic_cast<const AreaDataViewModel*>(placemark.ObjectTypeData.get()))
    return area->Height.has_value();
  const auto* point = dynamic_cast<const ObjectPointDataViewModel*>(placemark.ObjectTypeData.get());
  return point && point->BoundingBoxHeight && point->BoundingBoxShape &&
         PointsConfig::IsManhole(*point->BoundingBoxShape);
}

void AddOutline(SceneObject& object, ICursorState& cursorState, bool showsOutlines) {
  object.GetOrAdd<OutlineFocusIndicator>().Initialize(cursorState, showsOutlines);
}

template <class Indicator>
void AddToBoth(const PlacemarkRef& placemark, ICursorState& cursorState, bool showsOutlines) {
  const PlacemarkPtr& record = placemark.PlacemarkViewModel;
  SceneObject &object = placemark.Placemark(), &mark = *placemark.PlacemarkProjection, &root = *placemark.PlacemarkRoot;
  const bool isMarkOutlined = HasSolidMark(*record);
  object.GetOrAdd<Indicator>().Init(object, record, cursorState, root, false, true);
  mark.GetOrAdd<Indicator>().Init(object, record, cursorState, root, true, isMarkOutlined);
  AddOutline(object, cursorState, showsOutlines);
  if (isMarkOutlined) AddOutline(mark, cursorState, showsOutlines);
}

}  // namespace

void AbstractPlacemarkIndicatorController::Init(SceneObject& placemark, PlacemarkPtr record, ICursorState& cursorState,
                                                SceneObject& sceneRootContainer, bool isProjection,
                                                bool containsFocusIndication) {
  Placemark = &placemark;
  PlacemarkVM = std::move(record);
  CursorState = &cursorState;
  SceneRootContainer = &sceneRootContainer;
  IsProjection = isProjection;
  ContainsFocusIndication = containsFocusIndication;
}

void AbstractPlacemarkIndicatorController::OnCreated() {
  SetEnabled(false);
  AddFocusListener(Object(), *this);
}

void AbstractPlacemarkIndicatorController::OnFocusEnter() {
  SetEnabled(IsHeightKnown(*PlacemarkVM));
  auto* outline = ContainsFocusIndication ? Object().Get<IFocusIndicator>() : nullptr;
  if (outline) outline->OnFocusIn();
}

void AbstractPlacemarkIndicatorController::OnFocusExit() {
  SetEnabled(false);
  auto* outline = ContainsFocusIndication ? Object().Get<IFocusIndicator>() : nullptr;
  if (outline) outline->UnFocus();
}

void AbstractPlacemarkIndicatorController::OnEveryFrame() {
  const std::optional<Vector3> place = Placemark ? FindPlace() : std::nullopt;
  if (!place) return;
  const float height = SingletonOf<ISceneReferenceFrame>().HeightAboveGround(*place, *SceneRootContainer);
  const float ground = place->y - height;
  if (!_bar) {
    _bar = SceneObject::Create("DepthIndicator", SceneRootContainer.Get());
    _bar->Add<MobileDepthIndicatorController>();
  }
  _bar->SetPosition(*place);
  _bar->Get<IDepthIndicatorController>()->UpdateHeight(std::min(place->y, ground), std::max(place->y, ground), height,
                                                       CursorState->HitInfo().DistanceMetres);
}

void AbstractPlacemarkIndicatorController::OnDisabled() { Destroy(std::exchange(_bar, nullptr)); }

std::optional<double> AbstractPlacemarkIndicatorController::GetDepth() const {
  if (!_bar) return std::nullopt;
  return _bar->IsActiveSelf() ? _bar->Get<IDepthIndicatorController>()->GetDepth().value_or(0) : 0;
}

// From a mark it is the point of the object straight below or above.
std::optional<Vector3> AbstractPlacemarkIndicatorController::PlaceUnderCursor() const {
  constexpr float REACH = 200;  // metres
  const Vector3 focus = CursorState->GetFocusPoint();
  if (!IsProjection) return focus;
  if (!Placemark->IsActive()) return std::nullopt;  // it is brought out a moment later
  const Collider& collider = ColliderOf(*Placemark);
  RayHit hit;
  if (CastRay(collider, {focus, -UP}, REACH, hit) || CastRay(collider, {focus, UP}, REACH, hit)) return hit.Point;
  return std::nullopt;
}

std::optional<Vector3> AbstractPlacemarkIndicatorController::PlaceOfMarker() const {
  const auto* marker = Placemark->GetInChildren<DepthMarker>(true);
  return marker ? std::optional(marker->Object().Position()) : std::nullopt;
}

void AbstractPlacemarkIndicatorController::CopyTo(Component& copy, const CopyMap& map) const {
  Component::CopyTo(copy, map);
  auto& other = static_cast<AbstractPlacemarkIndicatorController&>(copy);
  other.IsProjection = IsProjection;
  other.ContainsFocusIndication = ContainsFocusIndication;
  other.Placemark = map.Find(Placemark);
  other.PlacemarkVM = PlacemarkVM;
  other.CursorState = CursorState;
  other.SceneRootContainer = SceneRootContainer;
}

std::optional<Vector3> LinePlacemarkIndicatorController::FindPlace() const {
  const auto* line = Placemark->Get<AbstractLineRenderer>();
  if (!line || !Placemark->IsActive()) return std::nullopt;  // from its mark, it is brought out a moment later
  return line->TopNear(CursorState->GetFocusPoint(), IsProjection);
}

void LinePlacemarkIndicatorController::OnFocusEnter() {
  constexpr double DELAY_SECONDS = 1, INTERVAL_SECONDS = 0.2;  // the option may change meanwhile
  AbstractPlacemarkIndicatorController::OnFocusEnter();
  if (IsProjection) StartTimer(REAL_WIDTH, DELAY_SECONDS, INTERVAL_SECONDS, [this] { UpdateRealWidth(); });
}

void LinePlacemarkIndicatorController::OnFocusExit() {
  AbstractPlacemarkIndicatorController::OnFocusExit();
  CancelTimer(REAL_WIDTH);
  HideRealWidth();
}

void LinePlacemarkIndicatorController::HideRealWidth() const {
  if (SceneObject* strip = Object().FindChild(REAL_WIDTH)) strip->SetActive(false);
}

void LinePlacemarkIndicatorController::UpdateRealWidth() const {
  constexpr float METRES_BELOW = 0.02f;
  const auto* band = Object().Get<ProjectionRenderer>();
  if (!band || !SingletonOf<ISceneManager>().GetCurrentAutosizeProjectionState()) return HideRealWidth();
  const Colour colour = band->Look().MainColour();
  RealsizeProjectionFactory::CreateRealsizeProjection(*band, REAL_WIDTH,
                                                      HalfWidthOf(*PlacemarkVM).value_or(band->DashWidth), METRES_BELOW,
                                                      colour.WithAlpha(colour.A / 2));
}

std::optional<Vector3> PlacemarkIndicatorController::FindPlace() const {
  const auto marker = PlaceOfMarker();
  return marker ? marker : PlaceUnderCursor();
}

void AddIndicators(const PlacemarkRef& placemark, ICursorState& cursorState, bool showsOutlines) {
  const PlacemarkBaseDataViewModel& record = *placemark.PlacemarkViewModel;
  const bool isShaped = !record.IsGeometryEmpty();
  if (isShaped && record.IsLine())
    return AddToBoth<LinePlacemarkIndicatorController>(placemark, cursorState, showsOutlines);
  if (isShaped && record.IsPoint())
    return AddToBoth<PointPlacemarkIndicatorController>(placemark, cursorState, showsOutlines);
  if (isShaped && record.IsArea())
    return AddToBoth<AreaPlacemarkIndicatorController>(placemark, cursorState, showsOutlines);
  placemark.Placemark().GetOrAdd<PlacemarkIndicatorController>().Init(
      placemark.Placemark(), placemark.PlacemarkViewModel, cursorState, *placemark.PlacemarkRoot, false, false);
}

}  // namespace plom
