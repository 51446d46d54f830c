/*
 * Shows the same styles on two backgrounds: a glass card in one half of the screen and a sheet in
 * the other. BuildLookPage creates both halves and fills them, then gives their rectangles to a
 * LookPage component. That component sets their anchors on every frame, so the layout follows the
 * shape of the screen.
 */
#include "LookPage.h"

#include "Canvas.h"
#include "Screens.h"

namespace plom {
namespace {

constexpr float GALLERY_BAR_HEIGHT = 30;  // the row of buttons that open the pages

// Both halves call this with their own background, so the same three text roles can be compared on
// glass and on the sheet.
void AddSampleTexts(SceneObject& list, Background background) {
  AddText(list, "Heading", "Heading", FormatOf(TextRole::Heading, background));
  AddText(list, "Body", "What is read. Русский текст, 日本語の文章.", FormatOf(TextRole::Body, background));
  AddText(list, "Note", "A note beside it, ± 0.02 m", FormatOf(TextRole::Note, background));
}

// Returns the row so that the caller can still change its layout, as the row of action buttons
// does.
SceneObject& AddRow(SceneObject& list, const char* name) {
  SceneObject& rowObject = AddRectangle(list, name);
  auto& rowLayout = rowObject.Add<ListLayout>();
  rowLayout.IsVertical = false;
  rowLayout.Spacing = SCREEN_SPACING;
  return rowObject;
}

void AddGlassWidgets(SceneObject& pageHalf) {
  SceneObject& card = AddCard(pageHalf, "Glass", Background::Glass);
  // Keeps the height of one touch target free at the top of the card, where the title and the
  // close button need room.
  card.Get<ListLayout>()->InnerPadding.Top = TOUCH_TARGET_SIZE;
  AddTitle(card, "Glass", Background::Glass);
  AddCloseButton(card, Background::Glass);
  AddSampleTexts(card, Background::Glass);
  SceneObject& actionButtonRow = AddRow(card, "Actions");
  // Lets the two buttons share the full width. The row of icons below does not set this.
  actionButtonRow.Get<ListLayout>()->ExpandsWidth = true;
  AddActionButton(actionButtonRow, "Other", "Back", ButtonRole::Other, Background::Glass);
  AddActionButton(actionButtonRow, "Main", "Confirm", ButtonRole::Main, Background::Glass);
  SceneObject& iconRow = AddRow(card, "Icons");
  for (const std::string_view icon : {ICON_MENU, ICON_LAYERS, ICON_MAP, ICON_TURN})
    AddIconButton(iconRow, "Icon", icon, Background::Glass);
}

void AddSheetWidgets(SceneObject& pageHalf) {
  AddTitle(pageHalf, "Sheet");
  AddCloseButton(pageHalf);
  SceneObject& scrollingList = AddScrollingList(pageHalf, "List", true);
  AddSampleTexts(scrollingList, Background::Sheet);
  AddInputField(scrollingList, "Field", "Search");
  AddToggle(scrollingList, "Toggle", "A choice").SetOnSilently(true);
  AddSlider(scrollingList, "Slider").SetValueSilently(0.4f);
  AddDropdown(scrollingList, "Dropdown", {"Water", "Gas"});
  SceneObject& iconGrid = AddRectangle(scrollingList, "Icons");
  auto& iconGridLayout = iconGrid.Add<GridLayout>();
  iconGridLayout.CellSize = Vector2(ICON_SIZE);
  iconGridLayout.Spacing = Vector2(SCREEN_SPACING);
  // These are plain icons in a grid, whereas the glass card shows its four icons as buttons.
  for (const std::string_view icon :
       {ICON_CLOSE,  ICON_BACK,   ICON_FORWARD, ICON_UP,     ICON_DOWN,       ICON_CHECK_MARK, ICON_PLUS,
        ICON_MINUS,  ICON_MENU,   ICON_MORE,    ICON_SEARCH, ICON_DELETE,     ICON_EDIT,       ICON_OPTIONS,
        ICON_LAYERS, ICON_MAP,    ICON_MAP_PIN, ICON_CAMERA, ICON_MICROPHONE, ICON_PLAY,       ICON_STOP,
        ICON_TURN,   ICON_HEIGHT, ICON_INFO,    ICON_WARNING})
    AddIcon(iconGrid, "Icon", icon);
  // The footer belongs to the sheet and not to the scrolling list, so its buttons stay in place
  // while the list moves.
  SceneObject& footer = AddFooter(pageHalf);
  AddActionButton(footer, "Other", "Cancel", ButtonRole::Other);
  AddActionButton(footer, "Danger", "Delete", ButtonRole::Danger);
  AddActionButton(footer, "Main", "Save");
}

// Puts the glass card above the sheet in portrait, and beside it in landscape.
class LookPage : public Component {
 public:
  // Both must be set before the first frame, as OnEveryFrame dereferences them.
  Ref<RectTransform> GlassRect, SheetRect;
  void OnEveryFrame() override {
    const Vector2 screenSize = ScreenSize();
    // A square screen counts as landscape, because the height must be greater than the width.
    const bool isPortrait = screenSize.y > screenSize.x;
    // Anchors are fractions of the parent, from the bottom left corner. On a 400 x 800 screen the
    // glass spans (0, 0.5) to (1, 1), the upper half, and the sheet (0, 0) to (1, 0.5). On 800 x
    // 400 the glass takes the left half, (0, 0) to (0.5, 1), and the sheet the right.
    GlassRect->SetAnchors(isPortrait ? Vector2(0, 0.5f) : Vector2(0), isPortrait ? Vector2(1) : Vector2(0.5f, 1));
    SheetRect->SetAnchors(isPortrait ? Vector2(0) : Vector2(0.5f, 0), isPortrait ? Vector2(1, 0.5f) : Vector2(1));
  }
};

}  // namespace

void BuildLookPage(SceneObject& root) {
  SceneObject& screen = AddScreen(root, ScreenLayer::Screen);
  SceneObject& glassHalf = AddRectangle(screen, "Over the scene");
  SceneObject& sheetPanel = AddRoundedPanel(screen, "Sheet", Background::Sheet).Object();
  // Leaves the strip with the page buttons free above the glass card.
  RectOf(glassHalf).FillParent(0, 0, 0, GALLERY_BAR_HEIGHT);
  RectOf(sheetPanel).FillParent(0, 0, 0, 0);
  AddGlassWidgets(glassHalf);
  AddSheetWidgets(sheetPanel);
  auto& lookPage = root.Add<LookPage>();
  lookPage.GlassRect = &RectOf(glassHalf);
  lookPage.SheetRect = &RectOf(sheetPanel);
}

}  // namespace plom
