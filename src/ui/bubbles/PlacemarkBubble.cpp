/*
 * Builds the bubbles that describe a placemark, fills them and fades them. Show() activates the
 * object and looks up the placemark under the cursor. DescribePlacemarkUnderCursor() then passes
 * its names to ShowNames(), which each kind of bubble implements in its own way, and sets the
 * symbol and colour itself. PlacemakInfoBubble uses the fade functions at the end, while
 * LinkObjectInfoBubble appears and disappears at once.
 */
#include "PlacemarkBubble.h"

#include "IPlacemarkControllerProvider.h"
#include "InfoBubblePlacement.h"
#include "Screens.h"
#include "SymbolsCache.h"

namespace plom {
namespace {

constexpr double FADING_SECONDS = 0.15;

// Adds the widgets of a bubble. The complete bubble is a button.
void AddBubbleWidgets(PlacemarkBubble& bubble) {
  constexpr float COLOUR_BAR_WIDTH = 6, SYMBOL_SIZE = 32;
  // The three gaps are to the left of the colour bar, between the bar and the symbol, and between
  // the symbol and the text.
  constexpr float TEXT_LEFT = COLOUR_BAR_WIDTH + SYMBOL_SIZE + 3 * SCREEN_SPACING;
  SceneObject& bubbleObject = bubble.Object();
  auto& background = bubbleObject.GetOrAdd<ImageGraphic>();
  background.SetTint(GLASS_COLOUR);
  background.SetSprite(RoundedSprite(CORNER_RADIUS));
  bubbleObject.Add<Button>().Clicked.AddListener(&bubble, &PlacemarkBubble::InfoBubbleButtonClick);

  bubble.PlacemarkColor = &AddImage(bubbleObject, "Colour");
  bubble.PlacemarkColor->SetSprite(RoundedSprite(COLOUR_BAR_WIDTH / 2));
  // The bar lies on the button, so it must let touches through to it.
  bubble.PlacemarkColor->IsHittable = false;
  RectOf(bubble.PlacemarkColor->Object())
      .SetAnchors({0, 0}, {0, 1})
      .SetPivot({0, 0.5f})
      .SetSizeDelta({COLOUR_BAR_WIDTH, -2 * SCREEN_SPACING})
      .SetAnchoredPosition({SCREEN_SPACING, 0});
  SceneObject& symbolObject = AddRectangle(bubbleObject, "Symbol");
  RectOf(symbolObject).PlaceAtAnchor({0, 0.5f}, Vector2(SYMBOL_SIZE), {COLOUR_BAR_WIDTH + 2 * SCREEN_SPACING, 0});
  bubble.Symbol = &symbolObject.Add<SymbolController>();
  AddSymbolImages(*bubble.Symbol);

  SceneObject& textArea = AddRectangle(bubbleObject, "Lines");
  RectOf(textArea).FillParent(TEXT_LEFT, 0, SCREEN_SPACING, 0);
  auto& layout = textArea.Add<ListLayout>();
  // ShowNames() sets the height of the upper line itself, so the layout must not control it.
  layout.ControlsHeight = false;
  layout.ChildAlignment = TextAlignment::Left;
  const auto addTextLine = [&](const char* name, TextRole role) {
    TextFormat format = FormatOf(role, Background::Glass);
    // A long name ends with an ellipsis. If it wrapped, it would need more than the height of its
    // line.
    format.Wrap = false;
    format.Overflow = TextFormat::TextOverflow::Ellipsis;
    auto& text = AddText(textArea, name, "", format);
    RectOf(text.Object()).SetSizeDelta({0, PlacemakInfoBubble::LINE_HEIGHT});
    return &text;
  };
  bubble.UpperText = addTextLine("Layer", TextRole::Heading);
  bubble.LowerText = addTextLine("Id", TextRole::Note);
}

}  // namespace

// Looks for the provider with GetInParents(), because the cursor can hit a part of a placemark.
// The result is also null if the provider has no controller.
PlacemarkController* PlacemarkOf(const SceneObject* hitObject) {
  const auto* provider = hitObject ? hitObject->GetInParents<IPlacemarkControllerProvider>() : nullptr;
  return provider ? provider->PlacemarkController.Get() : nullptr;
}

void PlacemarkBubble::DescribePlacemarkUnderCursor(const ICursorState& cursorState) {
  const PlacemarkController* controller = PlacemarkOf(cursorState.HitObject().Get());
  if (!controller || !controller->PlacemarkViewModel) return;
  const auto& placemark = *controller->PlacemarkViewModel;
  ShowNames(placemark.ValidateLayerHeaderText(), placemark.ValidateHeaderText());
  Symbol->SetSymbol(placemark.GISSymbol, placemark.MainColor, placemark.ObjectType);
  PlacemarkColor->SetTint(HexToColor(placemark.MainColor));
}

void PlacemakInfoBubble::OnCreated() {
  // The bubble is deactivated only when the fade-out has ended; otherwise the fade would not be
  // seen.
  AddFadeAnimations(Object(), [this] { HideBubbleHandler(); });
}

void PlacemakInfoBubble::Show(const ICursorState& hitObject) {
  // A completed fade-out has deactivated the object, so it must be activated again before it can
  // fade in.
  Object().SetActive(true);
  DescribePlacemarkUnderCursor(hitObject);
  Visible(true);
}

void PlacemakInfoBubble::Visible(bool state) { FadeInOrOut(Object(), state); }

void PlacemakInfoBubble::ShowNames(const std::string& layerName, const std::string& placemarkName) {
  // With the layer "Pipes" and the name "P-17", there are two lines of 22 units. With only "P-17",
  // the upper line shows it with a height of 44 and the lower line is hidden. Without names, both
  // lines are hidden.
  const bool hasBothNames = !layerName.empty() && !placemarkName.empty();
  UpperText->SetText(layerName.empty() ? placemarkName : layerName);
  LowerText->SetText(hasBothNames ? placemarkName : "");
  UpperText->Object().SetActive(!UpperText->Text().empty());
  LowerText->Object().SetActive(hasBothNames);
  RectOf(UpperText->Object())
      .SetSizeDelta({RectOf(UpperText->Object()).SizeDelta().x, hasBothNames ? LINE_HEIGHT : 2 * LINE_HEIGHT});
}

void LinkObjectInfoBubble::Show(const ICursorState& hitObject) {
  Object().SetActive(true);
  DescribePlacemarkUnderCursor(hitObject);
}

// Follows the same rule for a missing layer name, but sets only the texts: both lines stay active
// and keep their heights.
void LinkObjectInfoBubble::ShowNames(const std::string& layerName, const std::string& placemarkName) {
  SetPlacemarkFeatureLayerName(layerName.empty() ? placemarkName : layerName);
  SetPlacemarkId(layerName.empty() ? "" : placemarkName);
}

void BuildPlacemakInfoBubble(SceneObject& bubbleArea) { AddBubbleWidgets(bubbleArea.Add<PlacemakInfoBubble>()); }
void BuildLinkObjectInfoBubble(SceneObject& bubbleArea) { AddBubbleWidgets(bubbleArea.Add<LinkObjectInfoBubble>()); }

Animator& AddFadeAnimations(SceneObject& object, std::function<void()> onHidden) {
  auto& animator = object.GetOrAdd<Animator>();
  // Captures a reference to the group by value, because the clips use this function long after
  // AddFadeAnimations() has returned.
  const auto setAlpha = [group = Ref<CanvasGroup>(&object.GetOrAdd<CanvasGroup>())](float alpha) {
    group->SetAlpha(alpha);
  };
  animator.AddClip({.Name = "Show", .Tracks = {{setAlpha, {{0, 0}, {FADING_SECONDS, 1}}}}, .Events = {}});
  animator.AddClip({.Name = "Hide",
                    .Tracks = {{setAlpha, {{0, 1}, {FADING_SECONDS, 0}}}},
                    .Events = {{FADING_SECONDS, std::move(onHidden)}}});
  // Starts transparent, so the first call of FadeInOrOut() with true plays the fade-in.
  object.Get<CanvasGroup>()->SetAlpha(0);
  return animator;
}

void FadeInOrOut(SceneObject& object, bool isShown) {
  auto& animator = *object.Get<Animator>();
  const float alpha = object.Get<CanvasGroup>()->Alpha();
  // Showing has three cases. At full alpha, nothing needs to fade. While "Show" is playing, it
  // continues, because a restart would set the alpha back to 0 and repeated calls would keep the
  // object from appearing. In other cases, "Show" starts from 0, even in the middle of "Hide".
  if (!isShown)
    animator.Play("Hide");
  else if (alpha == 1)
    animator.Stop();  // the object stays visible if "Hide" has just started
  else if (!animator.IsPlaying("Show"))
    animator.Play("Show");
}

}  // namespace plom
