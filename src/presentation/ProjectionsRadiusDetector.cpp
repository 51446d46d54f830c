/*
 * Searches a box on the ground below the camera for marks and makes them glow, more strongly in a
 * smaller box in the middle. OnEveryFrame compares the marks found with those in _glowingMarks,
 * and calls SetGlow where the strength differs. SetGlow changes the mark's own material and that
 * of a highlight, a child object that is created when first needed and later hidden instead of
 * destroyed. OnFirstFrame has to run before the first search, which needs the landscape.
 * Separately, UserPositionBoundsSetter moves the wave by means of a timer.
 */
#include "ProjectionsRadiusDetector.h"

#include "Clock.h"
#include "ProjectionViewModel.h"
#include "Rays.h"
#include "RealsizeProjectionFactory.h"
#include "Scene.h"
#include "SceneExtensions.h"

namespace plom {
namespace {

constexpr float CLOSEST_MULTIPLIER = 2, FARTHEST_MULTIPLIER = 0.75f;  // strength of the glow
constexpr float CLOSEST_DIAMETER_IN_METERS = 0.2f, FARTHEST_DIAMETER_IN_METERS = 1;
constexpr const char* HIGHLIGHT_NAME = "HighlightProjection";
constexpr float METRES_BELOW_MARK = 0.01f;

// Returns the highlight just below the mark, with the mark's current shape and colour. Creates the highlight if
// necessary. In the local space of a mark, FORWARD points down.
SceneObject& UpdatePointHighlight(SceneObject& markObject) {
  constexpr float HIGHLIGHT_SCALE = 1.6f;
  const auto& markRenderer = *markObject.Get<MeshRenderer>();
  SceneObject* highlight = markObject.FindChild(HIGHLIGHT_NAME);
  if (!highlight) {
    highlight = SceneObject::Create(HIGHLIGHT_NAME, &markObject).Get();
    highlight->SetLocalPosition(FORWARD * METRES_BELOW_MARK);
    // The mark is flat in its local x-y plane, so x and y are enlarged and z, the vertical, is
    // not.
    highlight->SetLocalScale({HIGHLIGHT_SCALE, HIGHLIGHT_SCALE, 1});
  }
  auto& renderer = highlight->GetOrAdd<MeshRenderer>();
  renderer.SetSharedMesh(markRenderer.SharedMesh());
  // The highlight needs a material of its own, as SetGlow gives it values that the mark must not
  // get. Copying it again at each update takes over a changed colour.
  renderer.SetSharedMaterial(std::make_shared<Material>(*markRenderer.SharedMaterial()));
  return *highlight;
}

SceneObject& UpdateLineHighlight(const ProjectionRenderer& markRenderer) {
  constexpr float HALF_WIDTH = 0.1f;
  // The highlight is opaque even if the mark is transparent.
  const Colour colour = markRenderer.MarkMaterial().MainColour().WithAlpha(1);
  return RealsizeProjectionFactory::CreateRealsizeProjection(markRenderer, HIGHLIGHT_NAME, HALF_WIDTH,
                                                             METRES_BELOW_MARK, colour)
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
  const double now = CurrentClock().FrameStartedAt();
  if (now < _nextSearchTime) return;
  // Counts from the present frame, so a long frame is not followed by extra searches. With frames
  // of 0.03 s, every fourth frame searches, thus every 0.12 s.
  _nextSearchTime = now + INTERVAL_SECONDS;
  const std::vector<GlowingMark> marksNearFeet = FindMarksNearFeet();
  // A mark that is missing from the list counts as Glow::None. Thus a mark that has just come near
  // differs from its old state and is switched on.
  const auto findGlow = [](const std::vector<GlowingMark>& marks, const Ref<SceneObject>& markObject) {
    const auto foundMark = std::ranges::find(marks, markObject, &GlowingMark::Projection);
    return foundMark == marks.end() ? Glow::None : foundMark->GlowStrength;
  };
  // Switches off the marks that have left the box. A mark may have been destroyed since the last
  // search, so the reference is tested before it is used.
  for (const GlowingMark& glowingMark : _glowingMarks)
    if (glowingMark.Projection && findGlow(marksNearFeet, glowingMark.Projection) == Glow::None)
      SetGlow(*glowingMark.Projection, Glow::None);
  for (const GlowingMark& markNearFeet : marksNearFeet)
    if (findGlow(_glowingMarks, markNearFeet.Projection) != markNearFeet.GlowStrength)
      SetGlow(*markNearFeet.Projection, markNearFeet.GlowStrength);
  _glowingMarks = marksNearFeet;
}

std::vector<ProjectionsRadiusDetector::GlowingMark> ProjectionsRadiusDetector::FindMarksNearFeet() const {
  constexpr float HALF_HEIGHT = 0.075f;  // metres above and below the ground; marks outside do not glow
  // The large box has half sizes of 0.5, 0.075 and 0.5 m, the small one 0.1, 0.075 and 0.1 m.
  const auto halfBoxSize = [](float side) { return Vector3(side / 2, HALF_HEIGHT, side / 2); };
  const Vector3 groundPosition = _scene->GetLandscape().GetSurfacePoint(MainCamera().Position());
  // Holds a translation without a rotation. This matches the large box, whose rotation {1, 0, 0,
  // 0} is the identity quaternion, with w first.
  Matrix4 boxPose(1);
  boxPose[3] = Vector4(groundPosition, 1);
  std::vector<GlowingMark> foundMarks;
  for (const auto& collider :
       OverlapBox(groundPosition, halfBoxSize(FARTHEST_DIAMETER_IN_METERS), {1, 0, 0, 0}, ALL_LAYERS)) {
    const Ref<SceneObject> foundObject = &collider->Object();
    // The search covers all layers, so it also finds colliders of other objects.
    if (!foundObject->Get<ProjectionViewModel>()) continue;
    // The small box lies inside the large one, so it is enough to test the colliders already
    // found.
    const bool isUnderFeet = collider->Overlaps(boxPose, halfBoxSize(CLOSEST_DIAMETER_IN_METERS));
    foundMarks.push_back({foundObject, isUnderFeet ? Glow::Near : Glow::Farther});
  }
  return foundMarks;
}

void ProjectionsRadiusDetector::SetGlow(SceneObject& markObject, Glow glow) const {
  const auto setEmission = [glow](Material& material) {
    material.SetFloat("_Emission", glow == Glow::Near      ? CLOSEST_MULTIPLIER
                                   : glow == Glow::Farther ? FARTHEST_MULTIPLIER
                                                           : 0);
  };
  setEmission(*markObject.Get<MeshRenderer>()->SharedMaterial());
  // To switch the glow off, an existing highlight is looked up, but none is created just to be
  // hidden.
  SceneObject* highlight =
      glow == Glow::None ? markObject.FindChild(HIGHLIGHT_NAME) : FindOrCreateHighlight(markObject);
  // Marks without a highlight still glow through the emission of their own material.
  if (!highlight) return;
  highlight->SetActive(glow != Glow::None);
  Material& material = *highlight->Get<MeshRenderer>()->SharedMaterial();
  setEmission(material);
  // The highlight shows the wave only directly under the feet.
  material.SetFloat("_DisplayUserBounds", glow == Glow::Near ? 1 : 0);
}

SceneObject* ProjectionsRadiusDetector::FindOrCreateHighlight(SceneObject& markObject) const {
  const auto* markRenderer = markObject.Get<ProjectionRenderer>();
  if (!markRenderer) {
    // False for a manhole's cover.
    const bool isFlatMark = markObject.Get<MeshRenderer>()->SharedMaterial()->Shader() == "Projection";
    return isFlatMark ? &UpdatePointHighlight(markObject) : nullptr;
  }
  // The placemark is looked up only while there is no highlight. An existing one shows that the
  // mark passed this test before.
  if (!markObject.FindChild(HIGHLIGHT_NAME)) {
    const auto& placemarkIds = *markObject.Get<ProjectionViewModel>();
    const auto placemark =
        _placemarksManager->FindPlacemarkRef(placemarkIds.PlacemarkDataSourceId, placemarkIds.PlacemarkId);
    // The marks of areas have a ProjectionRenderer too, so only the placemark tells them from
    // lines.
    if (!placemark || !placemark->PlacemarkViewModel->IsLine()) return nullptr;
  }
  // Also runs for an existing highlight, so that it follows changes of the mark's line and colour.
  return &UpdateLineHighlight(*markRenderer);
}

void ProjectionsRadiusDetector::OnDisabled() {
  // Empties the list, so that the first search after the component is enabled again treats the
  // marks near the feet as new and lights them.
  for (const GlowingMark& mark : std::exchange(_glowingMarks, {}))
    if (mark.Projection) SetGlow(*mark.Projection, Glow::None);
}

void UserPositionBoundsSetter::OnCreated() {
  constexpr double INTERVAL_SECONDS = 0.04;
  SetGlobalShaderFloat("MaxDistance", MAX_BOUNDS_DISTANCE);
  StartTimer("UserPositionBounds", 0, INTERVAL_SECONDS, [this] { SetUserPositionBounds(); });
}

void UserPositionBoundsSetter::SetUserPositionBounds() {
  constexpr float BOUNDS_STEP = 0.08f;
  // The wave advances 0.08 m every 0.04 s, which is 2 m/s. From 0.2 m, 91 steps lead to 7.48 m.
  // The next would give 7.56 m, so the radius returns to 0.2 m after about 3.7 s.
  _waveRadius += BOUNDS_STEP;
  if (_waveRadius > MAX_BOUNDS_DISTANCE) _waveRadius = MIN_BOUNDS_DISTANCE;
  SetGlobalShaderFloat("UserPositionBounds", _waveRadius);
}

}  // namespace plom
