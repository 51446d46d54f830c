/*
 * Builds the marker of a tag and keeps its parts up to date on every frame: the sign faces the
 * camera, the height bar follows the tag while it has the focus, and the line ends on the ground.
 * BuildTagSign() creates the child named SPRITE_NAME; Initialize() and BuildTagMarker() look it up
 * by that name, so it must exist before they use it. A tap on the sign raises TagSelected with the
 * current TagModel.
 */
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
  SceneObject& spriteObject = *Object().FindChild(SPRITE_NAME);
  // A second gesture would raise TagSelected twice for one tap. The first one also serves a new
  // tag, because it reads TagModel only when tapped.
  if (spriteObject.Get<TapGesture>()) return;
  spriteObject.Add<TapGesture>().Tapped.AddListener(this,
                                                    [this](const PointerEvent&, int) { TagSelected.Invoke(TagModel); });
}

void MobileTagController::ChangeTagType(TagType type) {
  auto& spriteRenderer = *Object().GetInChildren<SpriteRenderer>(true);
  spriteRenderer.Sprite = SingletonOf<ISceneManager>().GetTagImage(type);
  // Keeps the sign 0.4 m wide at any picture resolution: a picture 128 pixels wide gives 320
  // pixels per metre.
  spriteRenderer.PixelsPerMetre = static_cast<float>(spriteRenderer.Sprite->Width()) / SIGN_SIZE;
}

void TagIndicatorController::OnCreated() { AddFocusListener(Object(), *this); }

// Also called by OnDisabled(). The bar hangs under the scene's root container and not under the
// marker, so it has to be destroyed explicitly.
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
  // The tag may be below the ground, hence min and max. With the tag at y = -1 and a height of
  // -0.8, the ground is at -0.2 and the bar runs from -1 to -0.2; the height keeps its sign.
  if (auto* depthBar = _indicator->GetInChildren<IDepthIndicatorController>())
    depthBar->UpdateHeight(std::min(groundHeight, tagPosition.y), std::max(groundHeight, tagPosition.y),
                           heightAboveGround, std::abs(SingletonOf<ICursorState>().HitInfo().DistanceMetres));
}

std::optional<double> TagIndicatorController::GetDepth() const {
  if (!_indicator) return std::nullopt;
  const auto* depthBar = _indicator->GetInChildren<IDepthIndicatorController>();
  return depthBar ? depthBar->GetDepth() : 0;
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
  // Takes only the height from the surface, so that the line stays vertical.
  const Vector3 groundPoint(tagPosition.x, _surface->GetSurfacePoint(tagPosition).y, tagPosition.z),
      cameraPosition = MainCamera().Position();
  auto& lineRenderer = *Object().Get<LineRenderer>();
  lineRenderer.Points = {tagPosition, groundPoint};
  // An end 5 m from the camera is 0.03 m wide, and one at 10 m is 0.06 m wide.
  lineRenderer.StartWidth = WIDTH_PER_METRE * glm::distance(cameraPosition, tagPosition);
  lineRenderer.EndWidth = WIDTH_PER_METRE * glm::distance(cameraPosition, groundPoint);
}

void BuildTagSign(SceneObject& root) {
  root.Add<MobileTagController>();
  const auto spriteObject = SceneObject::Create(SPRITE_NAME, &root);
  // Draws the sign over the marks of buried objects.
  spriteObject->Add<SpriteRenderer>().OwnMaterial().SetRenderQueue(QUEUE_OVERLAY);
  spriteObject->Add<LinearScale>().FixedCameraDistance = FULL_SIZE_DISTANCE;
  spriteObject->Add<FacesCamera>();
}

void BuildTagMarker(SceneObject& root) {
  BuildTagSign(root);
  root.SetTag("MobileTag");
  root.Add<TagIndicatorController>();
  SceneObject& spriteObject = *root.FindChild(SPRITE_NAME);
  spriteObject.SetTag("MobileTag");
  // The collider sits on the sign's own object and has its size, so it turns and scales with the
  // sign.
  spriteObject.Add<BoxCollider>().Size = {SIGN_SIZE, SIGN_SIZE, SIGN_SIZE / 10};
}

LineToSurfaceDrawer& AddLineToSurface(SceneObject& marker, ISurface& surface) {
  const auto lineObject = SceneObject::Create("LineToSurface", &marker);
  auto& lineRenderer = lineObject->Add<LineRenderer>();
  lineRenderer.OwnMaterial().SetRenderQueue(QUEUE_OVERLAY);
  auto& lineDrawer = lineObject->Add<LineToSurfaceDrawer>();
  lineDrawer.Initialize(surface, marker);
  return lineDrawer;
}

}  // namespace plom
