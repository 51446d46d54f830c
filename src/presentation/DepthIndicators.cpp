#include "DepthIndicators.h"

#include "BillboardText.h"
#include "Camera.h"
#include "Culture.h"
#include "OutlineFocusIndicator.h"
#include "Renderer.h"
#include "SceneExtensions.h"

namespace plom {
namespace {

Ref<SceneObject> AddPart(SceneObject& bar, const char* name, const MeshPtr& mesh, const Vector3& scale) {
  static const MaterialPtr look = [] {
    auto material = std::make_shared<Material>("DepthBar");
    material->SetMainColour(OUTLINE_COLOUR);
    return material;
  }();
  const auto part = SceneObject::Create(name, &bar);
  part->SetLocalScale(scale);
  auto& renderer = part->Add<MeshRenderer>();
  renderer.SetSharedMesh(mesh);
  renderer.SetSharedMaterial(look);
  return part;
}

struct Ends {
  float Lower, Upper;
};

// Both ends and the bar between them. The bar is as high as its scale says.
void Stretch(const Ends& ends, SceneObject& lower, SceneObject& upper, SceneObject& bar) {
  SetYPosition(lower, ends.Lower, false);
  SetYPosition(upper, ends.Upper, false);
  SetYPosition(bar, (ends.Lower + ends.Upper) / 2, false);
  const Vector3 scale = bar.LocalScale();
  bar.SetLocalScale({scale.x, ends.Upper - ends.Lower, scale.z});
}

}  // namespace

void MobileDepthIndicatorController::OnCreated() {
  _lowerBound = AddPart(Object(), "LowerBound", SphereMesh(), Vector3(1));
  _upperBound = AddPart(Object(), "UpperBound", CylinderMesh(), Vector3(1));
  _verticalBar = AddPart(Object(), "VerticalBar", CylinderMesh(), Vector3(1));
}

void MobileDepthIndicatorController::UpdateHeight(float lowerBound, float upperBound, double altitude, float distance) {
  constexpr double LEAST = 0.01;                              // metres
  constexpr float BAR = 0.006f, BALL = 0.018f, DISC = 0.05f;  // widths for each metre of distance
  Object().SetActive(std::abs(altitude) > LEAST);
  if (!Object().IsActiveSelf()) return;
  _verticalBar->SetLocalScale({distance * BAR, 1, distance * BAR});
  _lowerBound->SetLocalScale(Vector3(distance * BALL));
  _upperBound->SetLocalScale({distance * DISC, 0.01f, distance * DISC});
  Stretch({lowerBound, upperBound}, *_lowerBound, *_upperBound, *_verticalBar);
  _depth = altitude;
}

void DepthIndicatorController::OnCreated() {
  constexpr float WIDTH = 0.02f, CAP = 0.08f;  // metres
  _lowerBound = AddPart(Object(), "LowerBound", CylinderMesh(), {CAP, 0.01f, CAP});
  _upperBound = AddPart(Object(), "UpperBound", CylinderMesh(), {CAP, 0.01f, CAP});
  _verticalBar = AddPart(Object(), "VerticalBar", CylinderMesh(), {WIDTH, 1, WIDTH});
  _text = SceneObject::Create("Text", &Object());
  _text->Add<BillboardText>().SetFormat({.Size = 0.1f, .Alignment = TextAlignment::Left, .Wrap = false});
}

void DepthIndicatorController::UpdateHeight(float lowerBound, float upperBound, double altitude, float) {
  constexpr double FEET_IN_A_METRE = 3.28084;
  Stretch({lowerBound, upperBound}, *_lowerBound, *_upperBound, *_verticalBar);
  const Camera* eye = Camera::Main();
  const auto isReadableAt = [&](float share) {
    SetYPosition(*_text, std::lerp(lowerBound, upperBound, share), false);
    if (!eye) return true;
    const Vector3 place = eye->WorldToScreen(_text->Position());
    const Vector2 view = Vector2(place) / eye->PixelSize();
    return place.z > 0 && view.x >= 0 && view.x <= 1 && view.y >= 0.15f && view.y <= 0.75f;
  };
  const std::array shares{0.5f, 0.6f, 0.4f, 0.7f, 0.3f, 0.8f, 0.2f, 0.9f, 0.1f};
  if (std::ranges::none_of(shares, isReadableAt)) isReadableAt(shares.front());
  if (altitude != 0)
    _text->Get<TextRenderer>()->SetText(
        Format("  {0}\n  {1}m\n  {2}ft", altitude > 0 ? "Altitude:" : "Depth:", NumberForUser(std::abs(altitude), "F"),
               NumberForUser(std::abs(altitude * FEET_IN_A_METRE), "F")));
  _depth = altitude;
}

}  // namespace plom
