#include "PermissionScreenController.h"

#include "Localisation.h"
#include "Phone.h"
#include "Screens.h"
#include "System.h"
#include "Text.h"

namespace plom {
namespace {

constexpr const char* ENABLE_TEXT = "Permissions/way_to_enable_text";

struct View {
  SceneObject& Root;
  Button& Close;
  TextGraphic& EnableText;
};

View AddView(SceneObject& screen, const char* name) {
  SceneObject& view = AddRectangle(screen, name);
  RectOf(view).Stretch();
  AddTitle(view, Localise("Permissions/title"));
  SceneObject& content = AddScrollingList(view, "Content", true);
  auto& text = AddText(content, "EnableText", Localise(ENABLE_TEXT), FormatOf(TextRole::Body));
  auto& settings = AddAction(AddFooter(view), "OpenSettings", Localise("Permissions/open_settings"));
  settings.Clicked.AddListener(&settings, [] { CurrentPhone().Permissions->OpenSystemSettings(); });
  auto& close = AddCloseButton(view);
  close.Object().SetActive(false);
  return {view, close, text};
}

// In landscape, the button is beside the text and not below it.
View AddLandscapeView(SceneObject& screen) {
  constexpr float BUTTON_WIDTH = 200;
  const View view = AddView(screen, "Landscape");
  RectOf(*view.Root.FindChild("Content")).Stretch(0, 0, BUTTON_WIDTH + 2 * SCREEN_MARGIN, TOUCH_SIZE);
  RectOf(*view.Root.FindChild("Footer"))
      .SetAnchors({1, 0}, {1, 0})
      .SetPivot({1, 0})
      .SetSizeDelta({BUTTON_WIDTH + 2 * SCREEN_MARGIN, TOUCH_SIZE + 2 * SCREEN_MARGIN});
  return view;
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
  // Removes the empty lines from the text in landscape, because the screen is too low for them.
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
  SceneObject& screen = AddScreen(root, ScreenLayer::Permissions, SHEET_COLOUR);
  const View portraitView = AddView(screen, "Portrait");
  const View landscapeView = AddLandscapeView(screen);
  auto& controller = root.Add<PermissionScreenController>();
  controller.PortraitView = &portraitView.Root;
  controller.LandscapeView = &landscapeView.Root;
  controller.PortraitCloseButton = &portraitView.Close;
  controller.LandscapeCloseButton = &landscapeView.Close;
  controller.LandscapePermissionsEnableText = &landscapeView.EnableText;
}

}  // namespace plom
