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
constexpr float METRES_BELOW = 0.01f;

// Under the mark of a point, in its plane, which looks up. Its shape and colour are those that the mark has by now.
SceneObject& PointHighlightOf(SceneObject& projection) {
  constexpr float GROWTH = 1.6f;
  const auto& mark = *projection.Get<MeshRenderer>();
  SceneObject* highlight = projection.FindChild(HIGHLIGHT);
  if (!highlight) {
    highlight = SceneObject::Create(HIGHLIGHT, &projection).Get();
    highlight->SetLocalPosition(FORWARD * METRES_BELOW);
    highlight->SetLocalScale({GROWTH, GROWTH, 1});
  }
  auto& renderer = highlight->GetOrAdd<MeshRenderer>();
  renderer.SetSharedMesh(mark.SharedMesh());
  renderer.SetSharedMaterial(std::make_shared<Material>(*mark.SharedMaterial()));
  return *highlight;
}

SceneObject& LineHighlightOf(const ProjectionRenderer& band) {
  constexpr float HALF_WIDTH = 0.1f;
  const Colour colour = band.Look().MainColour().WithAlpha(1);
  return RealsizeProjectionFactory::CreateRealsizeProjection(band, HIGHLIGHT, HALF_WIDTH, METRES_BELOW, colour)
      .Object();
}

}  // namespace

void ProjectionsRadiusDetector::OnCreated() { Object().GetOrAdd<UserPositionBoundsSetter>(); }

void ProjectionsRadiusDetector::OnFirstFrame() {
  _scene = &SingletonOf<ISceneReferenceFrame>();
  _placemarksManager = &SingletonOf<IPlacemarksManager>();
}

void ProjectionsRadiusDetector::OnEveryFrame() {
  constexpr double INTERVAL_SECONDS = 0.1;  // between two steps; each look costs a search
  const double now = CurrentClock().FrameSeconds();
  if (now < _nextLook) return;
  _nextLook = now + INTERVAL_SECONDS;
  const std::vector<Glowing> found = ProjectionsUnderFeet();
  const auto strengthIn = [](const std::vector<Glowing>& all, const Ref<SceneObject>& projection) {
    const auto found = std::ranges::find(all, projection, &Glowing::Projection);
    return found == all.end() ? Glow::None : found->Strength;
  };
  for (const Glowing& before : _glowing)
    if (before.Projection && strengthIn(found, before.Projection) == Glow::None)
      ShowGlow(*before.Projection, Glow::None);
  for (const Glowing& one : found)
    if (strengthIn(_glowing, one.Projection) != one.Strength) ShowGlow(*one.Projection, one.Strength);
  _glowing = found;
}

std::vector<ProjectionsRadiusDetector::Glowing> ProjectionsRadiusDetector::ProjectionsUnderFeet() const {
  constexpr float HALF_HEIGHT = 0.075f;  // metres
  const auto halfSize = [](float side) { return Vector3(side / 2, HALF_HEIGHT, side / 2); };
  const Vector3 ground = _scene->GetLandscape().GetSurfacePoint(MainCamera().Position());
  Matrix4 place(1);
  place[3] = Vector4(ground, 1);
  std::vector<Glowing> found;
  for (const auto& collider : OverlapBox(ground, halfSize(FARTHEST_DIAMETER_IN_METERS), {1, 0, 0, 0}, ALL_LAYERS)) {
    const Ref<SceneObject> object = &collider->Object();
    if (!object->Get<ProjectionViewModel>()) continue;
    const bool isNear = collider->Overlaps(place, halfSize(CLOSEST_DIAMETER_IN_METERS));
    found.push_back({object, isNear ? Glow::Near : Glow::Farther});
  }
  return found;
}

void ProjectionsRadiusDetector::ShowGlow(SceneObject& projection, Glow glow) const {
  const auto light = [glow](Material& material) {
    material.SetFloat("_Emission", glow == Glow::Near      ? CLOSEST_MULTIPLIER
                                   : glow == Glow::Farther ? FARTHEST_MULTIPLIER
                                                           : 0);
  };
  light(*projection.Get<MeshRenderer>()->SharedMaterial());
  SceneObject* highlight = glow == Glow::None ? projection.FindChild(HIGHLIGHT) : HighlightOf(projection);
  if (!highlight) return;
  highlight->SetActive(glow != Glow::None);
  Material& material = *highlight->Get<MeshRenderer>()->SharedMaterial();
  light(material);
  material.SetFloat("_DisplayUserBounds", glow == Glow::Near ? 1 : 0);
}

SceneObject* ProjectionsRadiusDetector::HighlightOf(SceneObject& projection) const {
  const auto* band = projection.Get<ProjectionRenderer>();
  if (!band) {
    const bool isFlat =
        projection.Get<MeshRenderer>()->SharedMaterial()->Shader() == "Projection";  // no manhole's cover
    return isFlat ? &PointHighlightOf(projection) : nullptr;
  }
  if (!projection.FindChild(HIGHLIGHT)) {
    const auto& owner = *projection.Get<ProjectionViewModel>();
    const auto placemark = _placemarksManager->FindPlacemarkRef(owner.PlacemarkDataSourceId, owner.PlacemarkId);
    if (!placemark || !placemark->PlacemarkViewModel->IsLine()) return nullptr;
  }
  return &LineHighlightOf(*band);
}

void ProjectionsRadiusDetector::OnDisabled() {
  for (const Glowing& before : std::exchange(_glowing, {}))
    if (before.Projection) ShowGlow(*before.Projection, Glow::None);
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
