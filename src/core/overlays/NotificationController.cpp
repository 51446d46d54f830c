#include "NotificationController.h"

#include "ForegroundTimeout.h"

namespace plom {
namespace {

// Canvas units.
constexpr float CORNER = 10;
constexpr float PADDING = 14;
constexpr float MARK_SIZE = 24;
constexpr float TEXT_SIZE = 16;
constexpr Colour PANEL{0.13f, 0.16f, 0.2f, 0.95f};

void AddSign(SceneObject& mark, const char* sign, Colour tint = WHITE) {
  auto& text = AddText(mark, "Sign", sign,
                       {.Size = TEXT_SIZE, .Style = FontStyle::Bold, .Alignment = TextAlignment::Centre, .Tint = tint});
  RectOf(text.Object()).Stretch();
}

// The fonts have no tick.
void AddTick(SceneObject& mark) {
  constexpr float WIDTH = 2.5f, SHORT = 6, LONG = 12;
  const Vector2 corner(-2, -5);  // where both strokes start, from the centre
  for (const auto& [length, degrees] : {std::pair(SHORT, 45.0f), {LONG, -40.0f}}) {
    auto& stroke = AddImage(mark, "Tick");
    stroke.IsHittable = false;
    RectOf(stroke.Object()).SetPivot({0.5f, 0}).SetSizeDelta({WIDTH, length}).SetAnchoredPosition(corner);
    stroke.Object().SetLocalEuler({0, 0, degrees});
  }
}

// A dark panel, as high as its text. Returns the coloured disc at its left, for a sign.
SceneObject& BuildToast(SceneObject& root, Colour colour) {
  RectOf(root);
  auto& panel = root.Add<ImageGraphic>();
  panel.SetSprite(RoundedSprite(CORNER));
  panel.SetTint(PANEL);
  panel.IsHittable = false;
  root.Add<ListLayout>().Inside = {MARK_SIZE + 2 * PADDING, PADDING, PADDING, PADDING};

  auto& mark = AddImage(root, "Mark", colour);
  mark.SetSprite(DiscSprite());
  mark.IsHittable = false;
  mark.Object().Add<LayoutElement>().IsIgnored = true;
  RectOf(mark.Object()).Place({0, 0.5f}, Vector2(MARK_SIZE), {PADDING, 0});
  auto& text = AddText(root, "Text", "", {.Size = TEXT_SIZE, .Alignment = TextAlignment::Left, .Tint = WHITE});
  root.Add<NotificationController>().NotificationText = &text;
  return mark.Object();
}

}  // namespace

void NotificationController::OnFirstFrame() {
  if (IsPermanent) return;
  _reading = CountForegroundSeconds(*this, [this](int seconds) {
    if (seconds >= MESSAGE_LIFETIME) Destroy(Ref<SceneObject>(&Object()));
  });
}

void BuildInfoToast(SceneObject& root) { AddSign(BuildToast(root, {0.16f, 0.5f, 0.85f, 1}), "i"); }
void BuildSuccessToast(SceneObject& root) { AddTick(BuildToast(root, {0.18f, 0.62f, 0.32f, 1})); }
void BuildWarningToast(SceneObject& root) { AddSign(BuildToast(root, {0.9f, 0.58f, 0.1f, 1}), "!", TEXT_COLOUR); }
void BuildErrorToast(SceneObject& root) { AddSign(BuildToast(root, {0.84f, 0.24f, 0.22f, 1}), "⚠"); }

}  // namespace plom
