#include "ProjectionsRadiusDetector.h"

#include "Clock.h"
#include "ProjectionViewModel.h"
#include "Rays.h"
#include "RealsizeProjectionFactory.h"
#include "Scene.h"
#include "SceneExtensions.h"

namespace plom {
namespace {

constexpr float CLOSEST_MULTIPLIER = 2, FARTHEST_MULTIPLIER = 0.75f;
constexpr float CLOSEST_DIAMETER_IN_METERS = 0.2f, FARTHEST_DIAMETER_IN_METERS = 1;
constexpr const char* HIGHLIGHT = "HighlightProjection";
constexpr float METRES_BELOW_MARK = 0.01f;

// Returns the highlight that lies just under the mark, with the mark's present shape and colour. Creates it if
// necessary. FORWARD is down, because the front of a mark faces up.
SceneObject& PointHighlightOf(SceneObject& projection) {
  constexpr float GROWTH = 1.6f;
  const auto& mark = *projection.Get<MeshRenderer>();
  SceneObject* highlight = projection.FindChild(HIGHLIGHT);
  if (!highlight) {
    highlight = SceneObject::Create(HIGHLIGHT, &projection).Get();
    highlight->SetLocalPosition(FORWARD * METRES_BELOW_MARK);
    highlight->SetLocalScale({GROWTH, GROWTH, 1});
  }
  auto& renderer = highlight->GetOrAdd<MeshRenderer>();
  renderer.SetSharedMesh(mark.SharedMesh());
  renderer.SetSharedMaterial(std::make_shared<Material>(*mark.SharedMaterial()));
  return *highlight;
}

SceneObject& LineHighlightOf(const ProjectionRenderer& mark) {
  constexpr float HALF_WIDTH = 0.1f;
  const Colour colour = mark.MarkMaterial().MainColour().WithAlpha(1);
  return RealsizeProjectionFactory::CreateRealsizeProjection(mark, HIGHLIGHT, HALF_WIDTH, METRES_BELOW_MARK, colour)
      .Object();
}

}  // namespace

void ProjectionsRadiusDetector::OnCreated() { Object().GetOrAdd<UserPositionBoundsSetter>(); }

void ProjectionsRadiusDetector::OnFirstFrame() {
  _scene = &SingletonOf<ISceneReferenceFrame>();
  _placemarksManager = &SingletonOf<IPlacemarksManager>();
}

void ProjectionsRadiusDetector::OnEveryFrame() {
  constexpr double INTERVAL_SECONDS = 0.1;  // between two searches, which are slow
  const double now = CurrentClock().FrameSeconds();
  if (now < _nextSearchTime) return;
  _nextSearchTime = now + INTERVAL_SECONDS;
  const std::vector<GlowingMark> marksNearFeet = FindMarksNearFeet();
  const auto strengthIn = [](const std::vector<GlowingMark>& marks, const Ref<SceneObject>& projection) {
    const auto found = std::ranges::find(marks, projection, &GlowingMark::Projection);
    return found == marks.end() ? Glow::None : found->Strength;
  };
  for (const GlowingMark& oldMark : _glowingMarks)
    if (oldMark.Projection && strengthIn(marksNearFeet, oldMark.Projection) == Glow::None)
      SetGlow(*oldMark.Projection, Glow::None);
  for (const GlowingMark& newMark : marksNearFeet)
    if (strengthIn(_glowingMarks, newMark.Projection) != newMark.Strength)
      SetGlow(*newMark.Projection, newMark.Strength);
  _glowingMarks = marksNearFeet;
}

std::vector<ProjectionsRadiusDetector::GlowingMark> ProjectionsRadiusDetector::FindMarksNearFeet() const {
  constexpr float HALF_HEIGHT = 0.075f;  // metres above and below the ground; marks outside do not glow
  const auto halfSize = [](float side) { return Vector3(side / 2, HALF_HEIGHT, side / 2); };
  const Vector3 ground = _scene->GetLandscape().GetSurfacePoint(MainCamera().Position());
  Matrix4 pose(1);
  pose[3] = Vector4(ground, 1);
  std::vector<GlowingMark> foundMarks;
  for (const auto& collider : OverlapBox(ground, halfSize(FARTHEST_DIAMETER_IN_METERS), {1, 0, 0, 0}, ALL_LAYERS)) {
    const Ref<SceneObject> object = &collider->Object();
    if (!object->Get<ProjectionViewModel>()) continue;
    const bool isNear = collider->Overlaps(pose, halfSize(CLOSEST_DIAMETER_IN_METERS));
    foundMarks.push_back({object, isNear ? Glow::Near : Glow::Farther});
  }
  return foundMarks;
}

void ProjectionsRadiusDetector::SetGlow(SceneObject& projection, Glow glow) const {
  const auto setEmission = [glow](Material& material) {
    material.SetFloat("_Emission", glow == Glow::Near      ? CLOSEST_MULTIPLIER
                                   : glow == Glow::Farther ? FARTHEST_MULTIPLIER
                                                           : 0);
  };
  setEmission(*projection.Get<MeshRenderer>()->SharedMaterial());
  SceneObject* highlight = glow == Glow::None ? projection.FindChild(HIGHLIGHT) : FindOrCreateHighlight(projection);
  if (!highlight) return;
  highlight->SetActive(glow != Glow::None);
  Material& material = *highlight->Get<MeshRenderer>()->SharedMaterial();
  setEmission(material);
  material.SetFloat("_DisplayUserBounds", glow == Glow::Near ? 1 : 0);
}

SceneObject* ProjectionsRadiusDetector::FindOrCreateHighlight(SceneObject& projection) const {
  const auto* mark = projection.Get<ProjectionRenderer>();
  if (!mark) {
    const bool isFlat =
        projection.Get<MeshRenderer>()->SharedMaterial()->Shader() == "Projection";  // false for a manhole's cover
    return isFlat ? &PointHighlightOf(projection) : nullptr;
  }
  if (!projection.FindChild(HIGHLIGHT)) {
    const auto& owner = *projection.Get<ProjectionViewModel>();
    const auto placemark = _placemarksManager->FindPlacemarkRef(owner.PlacemarkDataSourceId, owner.PlacemarkId);
    if (!placemark || !placemark->PlacemarkViewModel->IsLine()) return nullptr;
  }
  return &LineHighlightOf(*mark);
}

void ProjectionsRadiusDetector::OnDisabled() {
  for (const GlowingMark& mark : std::exchange(_glowingMarks, {}))
    if (mark.Projection) SetGlow(*mark.Projection, Glow::None);
}

void UserPositionBoundsSetter::OnCreated() {
  constexpr double INTERVAL_SECONDS = 0.04;
  SetGlobalFloat("MaxDistance", MAX_BOUNDS_DISTANCE);
  StartTimer("UserPositionBounds", 0, INTERVAL_SECONDS, [this] { SetUserPositionBounds(); });
}

void UserPositionBoundsSetter::SetUserPositionBounds() {
  constexpr float BOUNDS_STEP = 0.08f;
  _value += BOUNDS_STEP;
  if (_value > MAX_BOUNDS_DISTANCE) _value = MIN_BOUNDS_DISTANCE;
  SetGlobalFloat("UserPositionBounds", _value);
}

}  // namespace plom
