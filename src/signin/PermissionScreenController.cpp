#include "PermissionScreenController.h"

#include "Localisation.h"
#include "Phone.h"
#include "Screens.h"
#include "System.h"
#include "Text.h"

namespace plom {
namespace {

constexpr const char* INSTRUCTIONS_KEY = "Permissions/way_to_enable_text";

struct PermissionView {
  SceneObject& Root;
  Button& CloseButton;
  TextGraphic& Instructions;
};

PermissionView AddView(SceneObject& screen, const char* name) {
  SceneObject& view = AddRectangle(screen, name);
  RectOf(view).FillParent();
  AddTitle(view, Localise("Permissions/title"));
  SceneObject& content = AddScrollingList(view, "Content", true);
  auto& instructions = AddText(content, "EnableText", Localise(INSTRUCTIONS_KEY), FormatOf(TextRole::Body));
  auto& settingsButton = AddActionButton(AddFooter(view), "OpenSettings", Localise("Permissions/open_settings"));
  settingsButton.Clicked.AddListener(&settingsButton, [] { CurrentPhone().Permissions->OpenSystemSettings(); });
  auto& closeButton = AddCloseButton(view);
  closeButton.Object().SetActive(false);
  return {view, closeButton, instructions};
}

// In landscape, the button that opens the phone's settings is beside the text and not below it.
PermissionView AddLandscapeView(SceneObject& screen) {
  constexpr float BUTTON_WIDTH = 200;
  const PermissionView view = AddView(screen, "Landscape");
  RectOf(*view.Root.FindChild("Content")).FillParent(0, 0, BUTTON_WIDTH + 2 * SCREEN_MARGIN, TOUCH_TARGET_SIZE);
  RectOf(*view.Root.FindChild("Footer"))
      .SetAnchors({1, 0}, {1, 0})
      .SetPivot({1, 0})
      .SetSizeDelta({BUTTON_WIDTH + 2 * SCREEN_MARGIN, TOUCH_TARGET_SIZE + 2 * SCREEN_MARGIN});
  return view;
}

}  // namespace

void PermissionScreenController::OnFirstFrame() {
  for (const auto& button : {PortraitCloseButton, LandscapeCloseButton})
    button->Clicked.AddListener(this, &PermissionScreenController::HidePermissionScreen);
  DisplayOrientation::Instance().OrientationChanged.AddListener(this,
                                                                &PermissionScreenController::ShowViewForOrientation);
  ShowViewForOrientation({});
}

void PermissionScreenController::ShowViewForOrientation(ScreenOrientation) {
  const bool isPortrait = DisplayOrientation::Instance().IsPortrait();
  PortraitView->SetActive(isPortrait);
  LandscapeView->SetActive(!isPortrait);
  // Removes the empty lines from the text in landscape, because the screen is too low for them.
  if (!isPortrait) LandscapeInstructions->SetText(Replace(Localise(INSTRUCTIONS_KEY), "\n\n", "\n"));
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
  const PermissionView portraitView = AddView(screen, "Portrait");
  const PermissionView landscapeView = AddLandscapeView(screen);
  auto& controller = root.Add<PermissionScreenController>();
  controller.PortraitView = &portraitView.Root;
  controller.LandscapeView = &landscapeView.Root;
  controller.PortraitCloseButton = &portraitView.CloseButton;
  controller.LandscapeCloseButton = &landscapeView.CloseButton;
  controller.LandscapeInstructions = &landscapeView.Instructions;
}

}  // namespace plom
