#include "LookPage.h"

#include "Canvas.h"
#include "Screens.h"

namespace plom {
namespace {

constexpr float GALLERY_BAR_HEIGHT = 30;  // the row of buttons that open the pages

void AddTexts(SceneObject& list, Background background) {
  AddText(list, "Heading", "Heading", FormatOf(TextRole::Heading, background));
  AddText(list, "Body", "What is read. Русский текст, 日本語の文章.", FormatOf(TextRole::Body, background));
  AddText(list, "Note", "A note beside it, ± 0.02 m", FormatOf(TextRole::Note, background));
}

SceneObject& AddRow(SceneObject& list, const char* name) {
  SceneObject& object = AddRectangle(list, name);
  auto& row = object.Add<ListLayout>();
  row.IsVertical = false;
  row.Spacing = SCREEN_SPACING;
  return object;
}

void FillGlass(SceneObject& pageHalf) {
  SceneObject& card = AddCard(pageHalf, "Glass", Background::Glass);
  card.Get<ListLayout>()->InnerPadding.Top = TOUCH_TARGET_SIZE;
  AddTitle(card, "Glass", Background::Glass);
  AddCloseButton(card, Background::Glass);
  AddTexts(card, Background::Glass);
  SceneObject& actions = AddRow(card, "Actions");
  actions.Get<ListLayout>()->ExpandsWidth = true;
  AddActionButton(actions, "Other", "Back", ButtonRole::Other, Background::Glass);
  AddActionButton(actions, "Main", "Confirm", ButtonRole::Main, Background::Glass);
  SceneObject& icons = AddRow(card, "Icons");
  for (const std::string_view icon : {ICON_MENU, ICON_LAYERS, ICON_MAP, ICON_TURN})
    AddIconButton(icons, "Icon", icon, Background::Glass);
}

void FillSheet(SceneObject& pageHalf) {
  AddTitle(pageHalf, "Sheet");
  AddCloseButton(pageHalf);
  SceneObject& list = AddScrollingList(pageHalf, "List", true);
  AddTexts(list, Background::Sheet);
  AddInputField(list, "Field", "Search");
  AddToggle(list, "Toggle", "A choice").SetOnSilently(true);
  AddSlider(list, "Slider").SetValueSilently(0.4f);
  AddDropdown(list, "Dropdown", {"Water", "Gas"});
  SceneObject& icons = AddRectangle(list, "Icons");
  auto& grid = icons.Add<GridLayout>();
  grid.CellSize = Vector2(ICON_SIZE);
  grid.Spacing = Vector2(SCREEN_SPACING);
  for (const std::string_view icon :
       {ICON_CLOSE,  ICON_BACK,   ICON_FORWARD, ICON_UP,     ICON_DOWN,       ICON_CHECK_MARK, ICON_PLUS,
        ICON_MINUS,  ICON_MENU,   ICON_MORE,    ICON_SEARCH, ICON_DELETE,     ICON_EDIT,       ICON_OPTIONS,
        ICON_LAYERS, ICON_MAP,    ICON_MAP_PIN, ICON_CAMERA, ICON_MICROPHONE, ICON_PLAY,       ICON_STOP,
        ICON_TURN,   ICON_HEIGHT, ICON_INFO,    ICON_WARNING})
    AddIcon(icons, "Icon", icon);
  SceneObject& footer = AddFooter(pageHalf);
  AddActionButton(footer, "Other", "Cancel", ButtonRole::Other);
  AddActionButton(footer, "Danger", "Delete", ButtonRole::Danger);
  AddActionButton(footer, "Main", "Save");
}

// Puts the glass card above the sheet in portrait, and beside it in landscape.
class LookPage : public Component {
 public:
  Ref<RectTransform> GlassRect, SheetRect;
  void OnEveryFrame() override {
    const Vector2 screenSize = ScreenSize();
    const bool isPortrait = screenSize.y > screenSize.x;
    GlassRect->SetAnchors(isPortrait ? Vector2(0, 0.5f) : Vector2(0), isPortrait ? Vector2(1) : Vector2(0.5f, 1));
    SheetRect->SetAnchors(isPortrait ? Vector2(0) : Vector2(0.5f, 0), isPortrait ? Vector2(1, 0.5f) : Vector2(1));
  }
};

}  // namespace

void BuildLookPage(SceneObject& root) {
  SceneObject& screen = AddScreen(root, ScreenLayer::Screen);
  SceneObject& glass = AddRectangle(screen, "Over the scene");
  SceneObject& sheet = AddRoundedPanel(screen, "Sheet", Background::Sheet).Object();
  RectOf(glass).FillParent(0, 0, 0, GALLERY_BAR_HEIGHT);
  RectOf(sheet).FillParent(0, 0, 0, 0);
  FillGlass(glass);
  FillSheet(sheet);
  auto& page = root.Add<LookPage>();
  page.GlassRect = &RectOf(glass);
  page.SheetRect = &RectOf(sheet);
}

}  // namespace plom
