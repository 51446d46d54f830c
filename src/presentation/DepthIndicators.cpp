/*
 * Builds and updates two kinds of vertical bar between a lower and an upper height. OnCreated()
 * creates the parts once as children of the component's object, and UpdateHeight() then only moves
 * and scales them, so OnCreated() has to run first. Both kinds leave the placing of bar and caps
 * to StretchBar(). They store the altitude of the last update that ran to its end for GetDepth(),
 * which is empty before that.
 */
#include "DepthIndicators.h"

#include "BillboardText.h"
#include "Camera.h"
#include "Culture.h"
#include "OutlineFocusIndicator.h"
#include "Renderer.h"
#include "SceneExtensions.h"

namespace plom {
namespace {

// The material is created on the first call and shared by the parts of both kinds of bar, so a
// change to it shows on all of them.
Ref<SceneObject> AddBarPart(SceneObject& bar, const char* name, const MeshPtr& mesh, const Vector3& scale) {
  static const MaterialPtr barMaterial = [] {
    auto material = std::make_shared<Material>("DepthBar");
    material->SetMainColour(OUTLINE_COLOUR);
    return material;
  }();
  const auto part = SceneObject::Create(name, &bar);
  part->SetLocalScale(scale);
  auto& renderer = part->Add<MeshRenderer>();
  renderer.SetSharedMesh(mesh);
  renderer.SetSharedMaterial(barMaterial);
  return part;
}

struct BarEnds {
  float LowerEndHeight, UpperEndHeight;
};

// Moves the caps of a depth bar to its ends, and stretches the bar between them. The bar's mesh is 1 m high.
void StretchBar(const BarEnds& ends, SceneObject& lowerCap, SceneObject& upperCap, SceneObject& bar) {
  SetYPosition(lowerCap, ends.LowerEndHeight, false);
  SetYPosition(upperCap, ends.UpperEndHeight, false);
  // The bar is placed by its middle: ends at -2 and 0 put it at -1 with a height of 2. Its x and z
  // scale are kept, so callers set the width beforehand.
  SetYPosition(bar, (ends.LowerEndHeight + ends.UpperEndHeight) / 2, false);
  const Vector3 scale = bar.LocalScale();
  bar.SetLocalScale({scale.x, ends.UpperEndHeight - ends.LowerEndHeight, scale.z});
}

}  // namespace

void MobileDepthIndicatorController::OnCreated() {
  _lowerBound = AddBarPart(Object(), "LowerBound", SphereMesh(), Vector3(1));
  _upperBound = AddBarPart(Object(), "UpperBound", CylinderMesh(), Vector3(1));
  _verticalBar = AddBarPart(Object(), "VerticalBar", CylinderMesh(), Vector3(1));
}

void MobileDepthIndicatorController::UpdateHeight(float lowerBound, float upperBound, double altitude, float distance) {
  constexpr double MIN_BAR_HEIGHT = 0.01;                                       // metres; shorter bars are hidden
  constexpr float BAR_WIDTH = 0.006f, BALL_WIDTH = 0.018f, DISC_WIDTH = 0.05f;  // times the distance to the camera
  // The altitude decides whether the bar is shown, not the distance between the two bounds.
  Object().SetActive(std::abs(altitude) > MIN_BAR_HEIGHT);
  if (!Object().IsActiveSelf()) return;
  // At 10 m from the camera the bar is 6 cm wide, the ball 18 cm and the disc 50 cm. The height of
  // 1 is provisional: StretchBar() replaces it, so it has to run after this line.
  _verticalBar->SetLocalScale({distance * BAR_WIDTH, 1, distance * BAR_WIDTH});
  _lowerBound->SetLocalScale(Vector3(distance * BALL_WIDTH));
  _upperBound->SetLocalScale({distance * DISC_WIDTH, 0.01f, distance * DISC_WIDTH});
  StretchBar({lowerBound, upperBound}, *_lowerBound, *_upperBound, *_verticalBar);
  _depth = altitude;
}

void DepthIndicatorController::OnCreated() {
  constexpr float BAR_WIDTH = 0.02f, CAP_WIDTH = 0.08f;  // metres
  _lowerBound = AddBarPart(Object(), "LowerBound", CylinderMesh(), {CAP_WIDTH, 0.01f, CAP_WIDTH});
  _upperBound = AddBarPart(Object(), "UpperBound", CylinderMesh(), {CAP_WIDTH, 0.01f, CAP_WIDTH});
  _verticalBar = AddBarPart(Object(), "VerticalBar", CylinderMesh(), {BAR_WIDTH, 1, BAR_WIDTH});
  _text = SceneObject::Create("Text", &Object());
  _text->Add<BillboardText>().SetFormat({.Size = 0.1f, .Alignment = TextAlignment::Left, .Wrap = false});
}

void DepthIndicatorController::UpdateHeight(float lowerBound, float upperBound, double altitude, float) {
  constexpr double FEET_PER_METRE = 3.28084;
  StretchBar({lowerBound, upperBound}, *_lowerBound, *_upperBound, *_verticalBar);
  const Camera* camera = Camera::Main();
  // Moves the text to this ratio of the bar's height. Returns false if the text is hard to see at this height: outside
  // the screen, or near its upper or lower edge.
  const auto moveTextAndCheckVisibility = [&](float heightRatio) {
    SetYPosition(*_text, std::lerp(lowerBound, upperBound, heightRatio), false);
    // Without a main camera the first height, the middle of the bar, is accepted.
    if (!camera) return true;
    const Vector3 screenPosition = camera->WorldToScreen(_text->Position());
    // Dividing by the screen size makes the limits below independent of the resolution. The test
    // of z is needed because a point behind the camera can also be projected into these limits.
    const Vector2 viewportPosition = Vector2(screenPosition) / camera->SizeInPixels();
    return screenPosition.z > 0 && viewportPosition.x >= 0 && viewportPosition.x <= 1 && viewportPosition.y >= 0.15f &&
           viewportPosition.y <= 0.75f;
  };
  // The search starts in the middle and moves away from it, alternately up and down, so that the
  // text stays as near to the middle as possible.
  const std::array textHeightRatios{0.5f, 0.6f, 0.4f, 0.7f, 0.3f, 0.8f, 0.2f, 0.9f, 0.1f};
  // The test itself moves the text, and none_of stops at the first height that passes, so the text
  // is then already in place. If all heights fail, it was last moved to 0.1 and is put back in the
  // middle.
  if (std::ranges::none_of(textHeightRatios, moveTextAndCheckVisibility))
    moveTextAndCheckVisibility(textHeightRatios.front());
  // An altitude of -2 gives "Depth:" with 2 m and about 6.56 ft: the sign only selects the word.
  if (altitude != 0)
    _text->Get<TextRenderer>()->SetText(Format(
        "  {0}\n  {1}m\n  {2}ft", altitude > 0 ? "Altitude:" : "Depth:", FormatNumberForUser(std::abs(altitude), "F"),
        FormatNumberForUser(std::abs(altitude * FEET_PER_METRE), "F")));
  _depth = altitude;
}

}  // namespace plom
