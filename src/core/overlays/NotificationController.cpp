#include "NotificationController.h"

#include "ForegroundTimeout.h"

namespace plom {
namespace {

// Sizes in canvas units.
constexpr float PANEL_CORNER_RADIUS = 10;
constexpr float PANEL_PADDING = 14;
constexpr float DISC_SIZE = 24;
constexpr float TEXT_SIZE = 16;
constexpr Colour PANEL_COLOUR{0.13f, 0.16f, 0.2f, 0.95f};

void AddSymbol(SceneObject& disc, const char* symbol, Colour tint = WHITE) {
  auto& text = AddText(disc, "Sign", symbol,
                       {.Size = TEXT_SIZE, .Style = FontStyle::Bold, .Alignment = TextAlignment::Centre, .Tint = tint});
  RectOf(text.Object()).FillParent();
}

// Draws a check mark, because the fonts have none.
void AddCheckMark(SceneObject& disc) {
  constexpr float STROKE_WIDTH = 2.5f, SHORT_STROKE = 6, LONG_STROKE = 12;
  const Vector2 checkMarkCorner(-2, -5);  // where both strokes begin, relative to the disc's centre
  for (const auto& [strokeLength, strokeDegrees] : {std::pair(SHORT_STROKE, 45.0f), {LONG_STROKE, -40.0f}}) {
    auto& stroke = AddImage(disc, "Tick");
    stroke.IsHittable = false;
    RectOf(stroke.Object())
        .SetPivot({0.5f, 0})
        .SetSizeDelta({STROKE_WIDTH, strokeLength})
        .SetAnchoredPosition(checkMarkCorner);
    stroke.Object().SetLocalEuler({0, 0, strokeDegrees});
  }
}

// Builds a toast without its symbol: a dark panel, as high as its text, with a coloured disc on the left. Returns the
// disc, to which the caller adds the symbol.
SceneObject& BuildToast(SceneObject& root, Colour colour) {
  RectOf(root);
  auto& panel = root.Add<ImageGraphic>();
  panel.SetSprite(RoundedSprite(PANEL_CORNER_RADIUS));
  panel.SetTint(PANEL_COLOUR);
  panel.IsHittable = false;
  root.Add<ListLayout>().InnerPadding = {DISC_SIZE + 2 * PANEL_PADDING, PANEL_PADDING, PANEL_PADDING, PANEL_PADDING};

  auto& disc = AddImage(root, "Mark", colour);
  disc.SetSprite(DiscSprite());
  disc.IsHittable = false;
  disc.Object().Add<LayoutElement>().IsIgnored = true;
  RectOf(disc.Object()).PlaceAtAnchor({0, 0.5f}, Vector2(DISC_SIZE), {PANEL_PADDING, 0});
  auto& text = AddText(root, "Text", "", {.Size = TEXT_SIZE, .Alignment = TextAlignment::Left, .Tint = WHITE});
  root.Add<NotificationController>().NotificationText = &text;
  return disc.Object();
}

}  // namespace

void NotificationController::OnFirstFrame() {
  if (IsPermanent) return;
  _everySecondTimer = CountForegroundSeconds(*this, [this](int seconds) {
    if (seconds >= MESSAGE_LIFETIME) Destroy(Ref<SceneObject>(&Object()));
  });
}

void BuildInfoToast(SceneObject& root) { AddSymbol(BuildToast(root, {0.16f, 0.5f, 0.85f, 1}), "i"); }
void BuildSuccessToast(SceneObject& root) { AddCheckMark(BuildToast(root, {0.18f, 0.62f, 0.32f, 1})); }
void BuildWarningToast(SceneObject& root) { AddSymbol(BuildToast(root, {0.9f, 0.58f, 0.1f, 1}), "!", TEXT_COLOUR); }
void BuildErrorToast(SceneObject& root) { AddSymbol(BuildToast(root, {0.84f, 0.24f, 0.22f, 1}), "⚠"); }

}  // namespace plom
