#include "TagMarker.h"

#include "BoxCollider.h"
#include "CameraFollowers.h"
#include "ICursorState.h"
#include "ISceneManager.h"
#include "IUserLocationManager.h"
#include "Renderer.h"
#include "Scene.h"
#include "SceneExtensions.h"
#include "TapGesture.h"

namespace plom {
namespace {

constexpr const char* SPRITE_NAME = "Sprite";
constexpr float SIGN_SIZE = 0.4f;        // metres
constexpr float FULL_SIZE_DISTANCE = 5;  // metres; from all distances, signs look as large as from this distance

class FacesCamera : public Component {
 public:
  void OnEveryFrame() override { LookAtCamera(Object(), true); }
};

}  // namespace

void MobileTagController::Initialize(const TagPtr& tag, ISurface& landscape) {
  TagPreviewController::Initialize(tag, landscape);
  ChangeTagType(tag->Type);
  SceneObject& sprite = *Object().FindChild(SPRITE_NAME);
  if (sprite.Get<TapGesture>()) return;
  sprite.Add<TapGesture>().Tapped.AddListener(this, [this](const PointerEvent&, int) { TagSelected.Invoke(TagModel); });
}

void MobileTagController::ChangeTagType(TagType type) {
  auto& renderer = *Object().GetInChildren<SpriteRenderer>(true);
  renderer.Sprite = SingletonOf<ISceneManager>().GetTagImage(type);
  renderer.PixelsPerMetre = static_cast<float>(renderer.Sprite->Width()) / SIGN_SIZE;
}

void TagIndicatorController::OnCreated() { AddFocusListener(Object(), *this); }

void TagIndicatorController::OnFocusExit() {
  _isInFocus = false;
  DestroyNow(_indicator);
}

void TagIndicatorController::OnEveryFrame() {
  if (!_isInFocus || !DepthIndicatorTemplate) return;
  const Vector3 tagPosition = Object().Position();
  const float heightAboveGround = SingletonOf<ISceneReferenceFrame>().HeightAboveShownGround(tagPosition),
              groundHeight = tagPosition.y - heightAboveGround;
  if (!_indicator)
    _indicator = Instantiate(DepthIndicatorTemplate, "TagDepthIndicator",
                             &SingletonOf<ISceneReferenceFrame>().GetSceneRootContainer());
  _indicator->SetPosition(tagPosition);
  if (auto* bar = _indicator->GetInChildren<IDepthIndicatorController>())
    bar->UpdateHeight(std::min(groundHeight, tagPosition.y), std::max(groundHeight, tagPosition.y), heightAboveGround,
                      std::abs(SingletonOf<ICursorState>().HitInfo().DistanceMetres));
}

std::optional<double> TagIndicatorController::GetDepth() const {
  if (!_indicator) return std::nullopt;
  const auto* bar = _indicator->GetInChildren<IDepthIndicatorController>();
  return bar ? bar->GetDepth() : 0;
}

void LineToSurfaceDrawer::Initialize(ISurface& surface, SceneObject& tag) {
  _surface = &surface;
  _tagObject = &tag;
}

// Draws a line that has the same width everywhere on the screen. In the scene, its farther end is wider.
void LineToSurfaceDrawer::OnEveryFrame() {
  constexpr float WIDTH_PER_METRE = 0.006f;  // metres per metre of distance from the camera
  if (!_tagObject || !_surface) return;
  const Vector3 tagPosition = _tagObject->Position();
  const Vector3 groundPoint(tagPosition.x, _surface->GetSurfacePoint(tagPosition).y, tagPosition.z),
      cameraPosition = MainCamera().Position();
  auto& line = *Object().Get<LineRenderer>();
  line.Points = {tagPosition, groundPoint};
  line.StartWidth = WIDTH_PER_METRE * glm::distance(cameraPosition, tagPosition);
  line.EndWidth = WIDTH_PER_METRE * glm::distance(cameraPosition, groundPoint);
}

void BuildTagSign(SceneObject& root) {
  root.Add<MobileTagController>();
  const auto sprite = SceneObject::Create(SPRITE_NAME, &root);
  sprite->Add<SpriteRenderer>().OwnMaterial().SetRenderQueue(QUEUE_OVERLAY);  // drawn over the marks of buried objects
  sprite->Add<LinearScale>().FixedCameraDistance = FULL_SIZE_DISTANCE;
  sprite->Add<FacesCamera>();
}

void BuildTagMarker(SceneObject& root) {
  BuildTagSign(root);
  root.SetTag("MobileTag");
  root.Add<TagIndicatorController>();
  SceneObject& sprite = *root.FindChild(SPRITE_NAME);
  sprite.SetTag("MobileTag");
  sprite.Add<BoxCollider>().Size = {SIGN_SIZE, SIGN_SIZE, SIGN_SIZE / 10};
}

LineToSurfaceDrawer& AddLineToSurface(SceneObject& marker, ISurface& surface) {
  const auto line = SceneObject::Create("LineToSurface", &marker);
  auto& renderer = line->Add<LineRenderer>();
  renderer.OwnMaterial().SetRenderQueue(QUEUE_OVERLAY);
  auto& drawer = line->Add<LineToSurfaceDrawer>();
  drawer.Initialize(surface, marker);
  return drawer;
}

}  // namespace plom
