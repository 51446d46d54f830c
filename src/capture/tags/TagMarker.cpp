#include "TagMarker.h"

#include "BoxCollider.h"
#include "CameraFollowers.h"
#include "ISceneManager.h"
#include "PointerTracker.h"
#include "Renderer.h"
#include "Scene.h"
#include "SceneExtensions.h"
#include "TapGesture.h"

namespace plom {
namespace {

constexpr const char* SPRITE = "Sprite";
constexpr float SIGN_METRES = 0.4f;
constexpr float FULL_SIZE_DISTANCE = 5;  // metres; farther signs look as large as there

class FacesCamera : public Component {
 public:
  void OnEveryFrame() override { LookAtCamera(Object(), true); }
};

}  // namespace

void MobileTagController::Initialize(const TagPtr& tag, ISurface& landscape) {
  TagPreviewController::Initialize(tag, landscape);
  ChangeTagType(tag->Type);
  SceneObject& sprite = *Object().FindChild(SPRITE);
  if (sprite.Get<TapGesture>()) return;
  sprite.Add<TapGesture>().Tapped.AddListener(this, [this](const PointerEvent&, int) { TagSelected.Invoke(TagModel); });
}

void MobileTagController::ChangeTagType(TagType type) {
  auto& renderer = *Object().GetInChildren<SpriteRenderer>(true);
  renderer.Sprite = SingletonOf<ISceneTags>().GetTagImage(type);
  renderer.PixelsPerMetre = static_cast<float>(renderer.Sprite->Width()) / SIGN_METRES;
}

void TagIndicatorController::OnFirstFrame() {
  auto& pointers = Object().Ensure<PointerTracker>();
  pointers.Over.AddListener(this, [this](const PointerEvent&) { OnFocusEnter(); });
  pointers.Out.AddListener(this, [this](const PointerEvent&) { OnFocusExit(); });
}

void TagIndicatorController::OnFocusEnter() { _isInFocus = true; }

void TagIndicatorController::OnFocusExit() {
  _isInFocus = false;
  DestroyNow(_indicator);
}

void TagIndicatorController::OnEveryFrame() {
  if (_isInFocus && DepthIndicator) UpdateMarker();
}

// From where the tag is hit by a plumb line through the cursor's point.
void TagIndicatorController::UpdateMarker() {
  constexpr float MAX_RAYCAST_DISTANCE = 200;  // metres
  const auto* collider = Object().GetInChildren<Collider>();
  const ICursorState& cursor = SingletonOf<ICursorState>();
  const Vector3 focus = cursor.GetFocusPoint();
  RayHit hit;
  if (!collider || !(CastRay(*collider, {focus, -UP}, MAX_RAYCAST_DISTANCE, hit) ||
                     CastRay(*collider, {focus, UP}, MAX_RAYCAST_DISTANCE, hit)))
    return;
  const float height = HeightAboveGround(hit.Point), ground = hit.Point.y - height;
  if (!_indicator)
    _indicator =
        Instantiate(DepthIndicator, "TagDepthIndicator", &SingletonOf<ISceneManager>().GetSceneRootContainer());
  _indicator->SetPosition(hit.Point);
  if (auto* bar = _indicator->GetInChildren<IDepthIndicatorController>())
    bar->UpdateHeight(std::min(ground, hit.Point.y), std::max(ground, hit.Point.y), height,
                      std::abs(cursor.HitInfo().DistanceMetres));
}

std::optional<double> TagIndicatorController::GetDepth() const {
  if (!_indicator) return std::nullopt;
  const auto* bar = _indicator->GetInChildren<IDepthIndicatorController>();
  return bar ? bar->GetDepth() : 0;
}

void LineToSurfaceDrawer::Initialize(ISurface& surface, SceneObject& tag) {
  _surface = &surface;
  _tag = &tag;
}

void LineToSurfaceDrawer::OnEveryFrame() {
  if (!_tag || !_surface) return;
  const Vector3 tag = _tag->Position();
  Object().Get<LineRenderer>()->Points = {tag, {tag.x, _surface->GetSurfacePoint(tag).y, tag.z}};
}

void BuildTagSign(SceneObject& root) {
  root.Add<MobileTagController>();
  const auto sprite = SceneObject::Create(SPRITE, &root);
  sprite->Add<SpriteRenderer>().OwnMaterial().SetRenderQueue(QUEUE_OVERLAY);  // over the marks on the ground
  sprite->Add<LinearScale>().FixedCameraDistance = FULL_SIZE_DISTANCE;
  sprite->Add<FacesCamera>();
}

void BuildTagMarker(SceneObject& root) {
  BuildTagSign(root);
  root.SetTag("MobileTag");
  root.Add<TagIndicatorController>();
  SceneObject& sprite = *root.FindChild(SPRITE);
  sprite.SetTag("MobileTag");
  sprite.Add<BoxCollider>().Size = {SIGN_METRES, SIGN_METRES, SIGN_METRES / 10};
}

LineToSurfaceDrawer& AddLineToSurface(SceneObject& marker, ISurface& surface) {
  const auto line = SceneObject::Create("LineToSurface", &marker);
  auto& renderer = line->Add<LineRenderer>();
  renderer.StartWidth = renderer.EndWidth = 0.02f;
  renderer.OwnMaterial().SetRenderQueue(QUEUE_OVERLAY);
  auto& drawer = line->Add<LineToSurfaceDrawer>();
  drawer.Initialize(surface, marker);
  return drawer;
}

float HeightAboveGround(const Vector3& point) {
  return point.y - SingletonOf<ISceneManager>().GetLandscape().GetSurfacePoint(point).y;
}

}  // namespace plom
