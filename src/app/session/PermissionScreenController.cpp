#include "PermissionScreenController.h"

#include "CanvasSafeArea.h"
#include "Localisation.h"
#include "Phone.h"
#include "System.h"
#include "Text.h"

namespace plom {
namespace {

constexpr float SPACING = 16, PORTRAIT_MARGIN = 32, LANDSCAPE_MARGIN = 150;  // canvas units
constexpr const char* ENABLE_TEXT = "Permissions/way_to_enable_text";

struct View {
  SceneObject& Root;
  Button& Close;
  TextGraphic& EnableText;
};

View AddView(SceneObject& screen, const char* name, float sideMargin) {
  SceneObject& view = AddRectangle(screen, name);
  RectOf(view).Stretch(sideMargin, 0, sideMargin, 0);
  auto& list = view.Add<ListLayout>();
  list.Spacing = SPACING;
  list.ChildAlignment = TextAlignment::Centre;
  AddText(view, "Title", Localise("Permissions/title"),
          {.Size = 24, .Style = FontStyle::Bold, .Alignment = TextAlignment::Centre, .Tint = TEXT_COLOUR});
  auto& text = AddText(view, "EnableText", Localise(ENABLE_TEXT), {.Size = WIDGET_TEXT_SIZE, .Tint = TEXT_COLOUR});
  auto& settings = AddButton(view, "OpenSettings", Localise("Permissions/open_settings"));
  settings.Clicked.AddListener(&settings, [] { CurrentPhone().Permissions->OpenSystemSettings(); });
  auto& close = AddButton(view, "Close", Localise("Permissions/close"));
  close.Object().Get<ImageGraphic>()->SetTint(FIELD_COLOUR);
  close.Object().GetInChildren<TextGraphic>(true)->SetFormat(
      {.Size = WIDGET_TEXT_SIZE, .Alignment = TextAlignment::Centre, .Tint = TEXT_COLOUR});
  close.Object().SetActive(false);
  return {view, close, text};
}

}  // namespace

void PermissionScreenController::OnFirstFrame() {
  for (const auto& button : {PortraitCloseButton, LandscapeCloseButton})
    button->Clicked.AddListener(this, &PermissionScreenController::HidePermissionScreen);
  DisplayOrientation::Instance().OrientationChanged.AddListener(this, &PermissionScreenController::LayOut);
  LayOut({});
}

void PermissionScreenController::LayOut(ScreenOrientation) {
  const bool isPortrait = DisplayOrientation::Instance().IsPortrait();
  PortraitView->SetActive(isPortrait);
  LandscapeView->SetActive(!isPortrait);
  // A lying screen has no room for empty lines.
  if (!isPortrait) LandscapePermissionsEnableText->SetText(Replace(Localise(ENABLE_TEXT), "\n\n", "\n"));
}

void PermissionScreenController::ShowCloseButton() {
  PortraitCloseButton->Object().SetActive(true);
  LandscapeCloseButton->Object().SetActive(true);
}

void PermissionScreenController::HidePermissionScreen() {
  Destroy(Ref<SceneObject>(&Object()));
  OnPermissionScreenClose.Invoke();
}

void BuildPermissionScreen(SceneObject& root) {
  SceneObject& screen = AddScreen(root, 50, WHITE);
  const View portrait = AddView(screen, "Portrait", PORTRAIT_MARGIN);
  const View landscape = AddView(screen, "Landscape", LANDSCAPE_MARGIN);
  auto& controller = root.Add<PermissionScreenController>();
  controller.PortraitView = &portrait.Root;
  controller.LandscapeView = &landscape.Root;
  controller.PortraitCloseButton = &portrait.Close;
  controller.LandscapeCloseButton = &landscape.Close;
  controller.LandscapePermissionsEnableText = &landscape.EnableText;
}

}  // namespace plom
