/*
 * Builds the shared parts of screens out of scene objects: a root canvas with a safe area, sheets
 * with title, list and footer, cards, panels, buttons and icons. AddScreen() comes first, and the
 * other functions attach their parts to the object that it returns or to a part inside it. The
 * chosen Background decides the colours of panels, texts and icons, so a part needs the same value
 * as the surface under it.
 */
#include "Screens.h"

#include "Canvas.h"
#include "CanvasSafeArea.h"
#include "Phone.h"
#include "Screen.h"
#include "SheetWidthLimiter.h"
#include "TapGuard.h"

namespace plom {
namespace {

constexpr float MIN_SCREEN_WIDTH = 320;  // in canvas units; on a narrower screen, the units are smaller
// On the narrowest canvas of 320 units, this leaves 8 units free at each side of a centred card.
constexpr float CARD_WIDTH = 304;
// Exactly fits a button of TOUCH_TARGET_SIZE between the vertical paddings in AddFooter().
// AddScrollingList() keeps the same height free.
constexpr float FOOTER_HEIGHT = TOUCH_TARGET_SIZE + 2 * SCREEN_SPACING;

Colour TextColourOn(Background background) { return background == Background::Sheet ? TEXT_COLOUR : WHITE; }

}  // namespace

// A heading differs from body text only by its bold style. Only a note replaces the tint.
TextFormat FormatOf(TextRole role, Background background, TextAlignment alignment) {
  TextFormat format{.Size = WIDGET_TEXT_SIZE, .Alignment = alignment, .Tint = TextColourOn(background)};
  if (role == TextRole::Title || role == TextRole::Heading) format.Style = FontStyle::Bold;
  if (role == TextRole::Title) format.Size = 22;
  if (role == TextRole::Note) {
    format.Size = 15;
    format.Tint = background == Background::Sheet ? HINT_COLOUR : GLASS_HINT_COLOUR;
  }
  return format;
}

void UseScreenUnits(Canvas& canvas) {
  const Vector2 screenSize = ScreenSize();
  // With 1080 x 2400 pixels and a density of 3, 1080 / 320 = 3.375 is larger, so 3 counts and the
  // canvas has 360 x 800 units. With 720 pixels and the same density, 720 / 320 = 2.25 counts, and
  // the canvas is 320 units wide.
  const float pixelsPerUnit =
      std::min(CurrentPhone().Screen->Density(), std::min(screenSize.x, screenSize.y) / MIN_SCREEN_WIDTH);
  canvas.SetReferenceSize(screenSize / pixelsPerUnit, 0.5f);  // with 0.5, rotations do not change the units
}

SceneObject& AddScreen(SceneObject& root, ScreenLayer layer, Colour background) {
  auto& canvas = root.Add<Canvas>();
  canvas.Order = static_cast<int>(layer);
  UseScreenUnits(canvas);
  // The image is a child of the root, not of "Screen", so it also fills the areas behind notches
  // and system bars.
  if (background.A > 0) RectOf(AddImage(root, "Background", background).Object()).FillParent();
  SceneObject& screen = AddRectangle(root, "Screen");
  RectOf(screen).FillParent();
  auto& safeArea = root.Add<CanvasSafeArea>();
  safeArea.SafeAreaRect = &RectOf(screen);
  // Only screens with a visible background are limited in width. Controls over the scene can use
  // the full width.
  if (background.A > 0) safeArea.MaximumWidth = MAX_SHEET_WIDTH;
  return screen;
}

TextGraphic& AddTitle(SceneObject& sheet, std::string text, Background background) {
  auto& title = AddText(sheet, "Title", std::move(text), FormatOf(TextRole::Title, background));
  // The sheet may have a layout of its own, which would otherwise place the title among the rows.
  title.Object().Add<LayoutElement>().IsIgnored = true;
  RectOf(title.Object())
      .SetAnchors({0, 1}, {1, 1})
      .SetPivot({0.5f, 1})
      .SetOffsetMin({SCREEN_MARGIN, -TOUCH_TARGET_SIZE})
      .SetOffsetMax({-TOUCH_TARGET_SIZE, 0});
  return title;
}

Button& AddCloseButton(SceneObject& parent, Background background) {
  auto& button = AddIconButton(parent, "Close", ICON_CLOSE, background);
  button.Object().Add<LayoutElement>().IsIgnored = true;
  // The button sits in the corner that AddTitle() leaves free with its right offset of
  // -TOUCH_TARGET_SIZE.
  RectOf(button.Object()).PlaceAtAnchor({1, 1}, Vector2(TOUCH_TARGET_SIZE));
  return button;
}

Button& AddCloseButtonOverScene(SceneObject& screen) {
  auto& button = AddCloseButton(screen, Background::Glass);
  RectOf(button.Object()).SetAnchoredPosition({-SCREEN_SPACING, 0});
  return button;
}

ImageGraphic& AddRoundedPanel(SceneObject& parent, std::string name, Background background) {
  auto& panel = AddImage(parent, std::move(name), background == Background::Sheet ? SHEET_COLOUR : GLASS_COLOUR);
  panel.SetSprite(RoundedSprite(CORNER_RADIUS));
  return panel;
}

SceneObject& AddCard(SceneObject& screen, std::string name, Background background) {
  SceneObject& card = AddRoundedPanel(screen, std::move(name), background).Object();
  // Only the width is fixed. The height of 0 is a start value, which the ContentFitter replaces
  // with the height of the list.
  RectOf(card).SetSizeDelta({CARD_WIDTH, 0});
  auto& listLayout = card.Add<ListLayout>();
  listLayout.InnerPadding = {SCREEN_MARGIN, SCREEN_MARGIN, SCREEN_MARGIN, SCREEN_MARGIN};
  listLayout.Spacing = SCREEN_SPACING;
  card.Add<ContentFitter>();
  return card;
}

SceneObject& AddScrollingList(SceneObject& sheet, std::string name, bool hasFooter) {
  auto& scrollView = AddScrollView(sheet, std::move(name));
  // The list starts below the title and ends at the lower edge, or above the footer. Without
  // hasFooter, a footer would cover the last rows.
  RectOf(scrollView.Object()).FillParent(0, hasFooter ? FOOTER_HEIGHT : 0, 0, TOUCH_TARGET_SIZE);
  // Lets the colour of the sheet show through.
  scrollView.Object().Get<ImageGraphic>()->SetTint(TRANSPARENT);
  SceneObject& content = scrollView.Content->Object();
  auto& listLayout = *content.Get<ListLayout>();
  listLayout.InnerPadding = {SCREEN_MARGIN, SCREEN_MARGIN, SCREEN_SPACING, SCREEN_MARGIN};
  listLayout.Spacing = SCREEN_SPACING;
  return content;
}

// Expects the object that AddScrollingList() returns, because the ScrollView is looked up on its
// direct parent without a check.
void ScrollToTop(SceneObject& content) { content.Parent()->Get<ScrollView>()->ScrollTo(RectOf(content)); }

SceneObject& AddFooter(SceneObject& sheet) {
  SceneObject& footer = AddRectangle(sheet, "Footer");
  // The anchors span the lower edge, so a width delta of 0 means as wide as the sheet.
  RectOf(footer).SetAnchors({0, 0}, {1, 0}).SetPivot({0.5f, 0}).SetSizeDelta({0, FOOTER_HEIGHT});
  auto& buttonLayout = footer.Add<ListLayout>();
  buttonLayout.IsVertical = false;
  buttonLayout.ExpandsWidth = true;
  buttonLayout.InnerPadding = {SCREEN_MARGIN, SCREEN_MARGIN, SCREEN_SPACING, SCREEN_SPACING};
  buttonLayout.Spacing = SCREEN_SPACING;
  return footer;
}

Button& AddActionButton(SceneObject& parent, std::string name, std::string caption, ButtonRole role,
                        Background background) {
  auto& button = AddButton(parent, std::move(name), std::move(caption));
  // Main and dangerous actions get a TapGuard; other buttons do without it.
  if (role != ButtonRole::Other) button.Object().Add<TapGuard>();
  // A main button keeps the colours that AddButton() gave it, so background has no effect on it.
  if (role == ButtonRole::Main) return button;
  const Colour neutralColour = background == Background::Sheet ? FIELD_COLOUR : GLASS_FIELD_COLOUR;
  button.Object().Get<ImageGraphic>()->SetTint(role == ButtonRole::Danger ? DANGER_COLOUR : neutralColour);
  // The neutral fill depends on the background, so the caption needs the matching text colour. A
  // Danger button keeps its original caption format.
  if (role == ButtonRole::Other)
    button.Object().GetInChildren<TextGraphic>(true)->SetFormat(
        FormatOf(TextRole::Body, background, TextAlignment::Centre));
  return button;
}

Button& AddIconButton(SceneObject& parent, std::string name, std::string_view icon, Background background) {
  // An image on any object above the button counts as a panel, which already gives enough
  // contrast. The "Background" image of AddScreen() does not count, because it is beside "Screen"
  // and not above it.
  const bool hasGlassDisc = background == Background::Glass && !parent.GetInParents<ImageGraphic>();
  // The image is needed even if it is transparent: the icon is not hittable, so this larger area
  // receives the taps.
  auto& panel = AddImage(parent, std::move(name), hasGlassDisc ? GLASS_COLOUR : TRANSPARENT);
  if (hasGlassDisc) panel.SetSprite(DiscSprite());
  RectOf(panel.Object()).SetSizeDelta(Vector2(TOUCH_TARGET_SIZE));
  auto& image = AddIcon(panel.Object(), "Icon", icon, TextColourOn(background));
  auto& button = panel.Object().Add<Button>();
  // The button tints the icon, because the panel may be transparent.
  button.TintedGraphic = &image;
  return button;
}

ImageGraphic& AddIcon(SceneObject& parent, std::string name, std::string_view icon, Colour tint) {
  auto& image = AddImage(parent, std::move(name), tint, IconTexture(icon));
  image.IsHittable = false;
  image.SetPreserveAspect(true);
  RectOf(image.Object()).SetSizeDelta(Vector2(ICON_SIZE));
  return image;
}

}  // namespace plom
