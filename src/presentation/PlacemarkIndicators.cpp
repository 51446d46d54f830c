/*
 * Decides which indicator a placemark gets, and keeps a depth bar between the placemark and the
 * ground while the user aims at it. The object and its mark can each have an indicator, and both
 * refer to the same object and record. Focus enables the component if the record has a height;
 * OnEveryFrame then asks the subclass's FindPlace for the bar's start, and OnDisabled removes the
 * bar. Outlines and the real-width strip of lines also follow the focus, but do not depend on a
 * recorded height. Init must run before the first focus event, which reads the record.
 */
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

constexpr const char* REAL_WIDTH_NAME = "RealsizeProjection";

// A MeshCollider is added only if no collider is found. It stays on the object after the ray has
// been cast.
const Collider& GetOrAddCollider(SceneObject& placemark) {
  const auto* collider = placemark.GetInChildren<Collider>();
  return collider ? *collider : placemark.Add<MeshCollider>();
}

// Returns half the drawn width in metres, or nullopt if the record has no width.
std::optional<float> HalfWidthOf(const PlacemarkBaseDataViewModel& placemark) {
  const auto* line = dynamic_cast<const PlainLineDataViewModel*>(placemark.ObjectTypeData.get());
  // The sign of the recorded width is ignored: -0.3 gives 0.15. A width of 0 counts as recorded
  // and gives 0, not nullopt.
  if (line && line->Width) return static_cast<float>(std::abs(*line->Width) / 2);
  const auto* pipe = dynamic_cast<const PipeLineDataViewModel*>(placemark.ObjectTypeData.get());
  if (pipe && pipe->Diameter) return PipeObjectLoader::CalculateRadius(*pipe);
  return std::nullopt;
}

// True for the older kind of manholes. Their cover is also the mark on the ground.
bool IsMarkManholeCover(const PlacemarkBaseDataViewModel& placemark) {
  return dynamic_cast<const ManholePointDataViewModel*>(placemark.ObjectTypeData.get());
}

// True if the record has a height or depth, or is a model. Default values do not count, because people dig by the depth
// that is shown.
bool HasRecordedHeight(const PlacemarkBaseDataViewModel& placemark) {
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
void AddIndicatorsAndOutlines(const PlacemarkRef& placemark, ICursorState& cursorState, bool showsOutlines) {
  const PlacemarkPtr& record = placemark.PlacemarkViewModel;
  SceneObject &object = placemark.Placemark(), &mark = *placemark.PlacemarkProjection, &root = *placemark.PlacemarkRoot;
  const bool isMarkOutlined = IsMarkManholeCover(*record);
  // The object's indicator always controls an outline. The mark's indicator does so only if the
  // mark is also the manhole cover. GetOrAdd lets a second call initialise the existing components
  // again instead of adding more.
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
  // Stays disabled until the first focus, so that no depth bar is created for placemarks that the
  // user does not aim at.
  SetEnabled(false);
  AddFocusListener(Object(), *this);
}

void AbstractPlacemarkIndicatorController::OnFocusEnter() {
  // Without a recorded height the component stays disabled and shows no bar, but the outline below
  // still appears.
  SetEnabled(HasRecordedHeight(*PlacemarkVM));
  auto* outline = ContainsFocusIndication ? Object().Get<IFocusIndicator>() : nullptr;
  if (outline) outline->OnFocusIn();
}

void AbstractPlacemarkIndicatorController::OnFocusExit() {
  SetEnabled(false);
  auto* outline = ContainsFocusIndication ? Object().Get<IFocusIndicator>() : nullptr;
  if (outline) outline->UnFocus();
}

void AbstractPlacemarkIndicatorController::OnEveryFrame() {
  // Placemark is checked here because the FindPlace methods use it without a check of their own.
  const std::optional<Vector3> depthBarStart = Placemark ? FindPlace() : std::nullopt;
  if (!depthBarStart) return;
  const float heightAboveGround =
      SingletonOf<ISceneReferenceFrame>().HeightAboveGround(*depthBarStart, *SceneRootContainer);
  // The height is negative below the ground. A pipe top at y = 8 with a height of -1.5 gives
  // ground at 9.5, and the bar spans 8 to 9.5. For an object above the ground, the minimum and
  // maximum below swap the two ends.
  const float groundHeight = depthBarStart->y - heightAboveGround;
  // The bar is created only once a place is found, and is then moved and updated until the
  // component is disabled.
  if (!_depthBar) {
    _depthBar = SceneObject::Create("DepthIndicator", SceneRootContainer.Get());
    _depthBar->Add<MobileDepthIndicatorController>();
  }
  _depthBar->SetPosition(*depthBarStart);
  _depthBar->Get<IDepthIndicatorController>()->UpdateHeight(std::min(depthBarStart->y, groundHeight),
                                                            std::max(depthBarStart->y, groundHeight), heightAboveGround,
                                                            CursorState->HitInfo().DistanceMetres);
}

// Clearing the field makes GetDepth return nullopt again and lets the next focus create a new bar.
void AbstractPlacemarkIndicatorController::OnDisabled() { Destroy(std::exchange(_depthBar, nullptr)); }

std::optional<double> AbstractPlacemarkIndicatorController::GetDepth() const {
  if (!_depthBar) return std::nullopt;
  // With a bar, the result is never nullopt: an inactive bar, or one without a depth, gives 0.
  return _depthBar->IsActiveSelf() ? _depthBar->Get<IDepthIndicatorController>()->GetDepth().value_or(0) : 0;
}

// Returns the point of the object under the cursor. If the user aims at the mark, returns the object's point straight
// below or above the cursor.
std::optional<Vector3> AbstractPlacemarkIndicatorController::PositionUnderCursor() const {
  constexpr float MAX_RAY_METRES = 200;
  const Vector3 focusPoint = CursorState->GetFocusPoint();
  if (!IsProjection) return focusPoint;
  if (!Placemark->IsActive()) return std::nullopt;  // waits for a hidden object, which appears after 0.5 s
  const Collider& collider = GetOrAddCollider(*Placemark);
  RayHit hit;
  // Looks below the mark first, then above it. If the object is on both sides, the point below is
  // therefore used.
  if (CastRay(collider, {focusPoint, -UP}, MAX_RAY_METRES, hit) ||
      CastRay(collider, {focusPoint, UP}, MAX_RAY_METRES, hit))
    return hit.Point;
  return std::nullopt;
}

std::optional<Vector3> AbstractPlacemarkIndicatorController::DepthMarkerPosition() const {
  const auto* marker = Placemark->GetInChildren<DepthMarker>(true);
  return marker ? std::optional(marker->Object().Position()) : std::nullopt;
}

void AbstractPlacemarkIndicatorController::CopyTo(Component& copy, const CopyMap& map) const {
  Component::CopyTo(copy, map);
  auto& indicatorCopy = static_cast<AbstractPlacemarkIndicatorController&>(copy);
  indicatorCopy.IsProjection = IsProjection;
  indicatorCopy.ContainsFocusIndication = ContainsFocusIndication;
  // The copy must refer to the copied object, so the reference is looked up in the map. The
  // record, the cursor and the scene root are shared with the original. The depth bar is left out,
  // so the two components do not move or destroy the same bar.
  indicatorCopy.Placemark = map.Find(Placemark);
  indicatorCopy.PlacemarkVM = PlacemarkVM;
  indicatorCopy.CursorState = CursorState;
  indicatorCopy.SceneRootContainer = SceneRootContainer;
}

std::optional<Vector3> LinePlacemarkIndicatorController::FindPlace() const {
  const auto* line = Placemark->Get<AbstractLineRenderer>();
  if (!line || !Placemark->IsActive()) return std::nullopt;  // waits for a hidden line, which appears after 0.5 s
  return line->FindLineTopNear(CursorState->GetFocusPoint(), IsProjection);
}

void LinePlacemarkIndicatorController::OnFocusEnter() {
  constexpr double DELAY_SECONDS = 1, INTERVAL_SECONDS = 0.2;  // until the first check of the option; between checks
  AbstractPlacemarkIndicatorController::OnFocusEnter();
  // Only the mark starts the timer. It keeps running during the focus, so that a change of the
  // option takes effect at the next check.
  if (IsProjection) StartTimer(REAL_WIDTH_NAME, DELAY_SECONDS, INTERVAL_SECONDS, [this] { ShowOrHideRealWidth(); });
}

void LinePlacemarkIndicatorController::OnFocusExit() {
  AbstractPlacemarkIndicatorController::OnFocusExit();
  // The timer is stopped before the strip is hidden, so that no later check shows it again.
  CancelTimer(REAL_WIDTH_NAME);
  HideRealWidth();
}

void LinePlacemarkIndicatorController::HideRealWidth() const {
  // The strip is only deactivated, not destroyed. It is found by the same name that
  // ShowOrHideRealWidth passes to the factory.
  if (SceneObject* realWidthStrip = Object().FindChild(REAL_WIDTH_NAME)) realWidthStrip->SetActive(false);
}

void LinePlacemarkIndicatorController::ShowOrHideRealWidth() const {
  constexpr float METRES_BELOW_MARK = 0.02f;
  const auto* mark = Object().Get<ProjectionRenderer>();
  if (!mark || !SingletonOf<ISceneManager>().IsProjectionAutosizeEnabled()) return HideRealWidth();
  const Colour colour = mark->MarkMaterial().MainColour();
  // Falls back to the mark's dash width if the record has no width. The strip lies 2 cm below the
  // mark and has half its opacity, so that the mark remains distinguishable: an alpha of 0.8
  // becomes 0.4.
  RealsizeProjectionFactory::CreateRealsizeProjection(*mark, REAL_WIDTH_NAME,
                                                      HalfWidthOf(*PlacemarkVM).value_or(mark->DashWidth),
                                                      METRES_BELOW_MARK, colour.WithAlpha(colour.A / 2));
}

std::optional<Vector3> PlacemarkIndicatorController::FindPlace() const {
  const auto marker = DepthMarkerPosition();
  // A depth marker takes precedence, so the bar stays there while the cursor moves. Without a
  // marker, the bar follows the cursor.
  return marker ? marker : PositionUnderCursor();
}

void AddIndicators(const PlacemarkRef& placemark, ICursorState& cursorState, bool showsOutlines) {
  const PlacemarkBaseDataViewModel& record = *placemark.PlacemarkViewModel;
  const bool hasGeometry = !record.IsGeometryEmpty();
  if (hasGeometry && record.IsLine())
    return AddIndicatorsAndOutlines<LinePlacemarkIndicatorController>(placemark, cursorState, showsOutlines);
  if (hasGeometry && record.IsPoint())
    return AddIndicatorsAndOutlines<PointPlacemarkIndicatorController>(placemark, cursorState, showsOutlines);
  if (hasGeometry && record.IsArea())
    return AddIndicatorsAndOutlines<AreaPlacemarkIndicatorController>(placemark, cursorState, showsOutlines);
  // Records with empty geometry also get here, whatever their type. They get an indicator on the
  // object only, with neither an outline nor an indicator on the mark.
  placemark.Placemark().GetOrAdd<PlacemarkIndicatorController>().Init(
      placemark.Placemark(), placemark.PlacemarkViewModel, cursorState, *placemark.PlacemarkRoot, false, false);
}

}  // namespace plom
