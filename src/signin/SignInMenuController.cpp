#include "SignInMenuController.h"

#include "Localisation.h"
#include "Screens.h"

namespace plom {

void SignInMenuController::OnCreated() {
  CloseButton->Clicked.AddListener(this, [this] { CloseSignInRequested.Invoke(); });
}

void SignInMenuController::InitData(bool allowToClose) { CloseButton->Object().SetActive(allowToClose); }

void SignInMenuController::UpdateInstructions(bool hasIdentity) {
  Title->SetText(Localise(hasIdentity ? "SignIn/wait_title" : "SignIn/title"));
  Help->SetText(Localise(hasIdentity ? "SignIn/wait_help" : "SignIn/help"));
}

// Builds a panel at the bottom of the screen. The camera image above the panel stays visible, but the objects in the
// scene receive no touches.
void BuildSignInMenu(SceneObject& root) {
  SceneObject& screen = AddScreen(root, ScreenLayer::SceneSwipes);
  RectOf(AddImage(screen, "Blocker", TRANSPARENT).Object()).FillParent();
  SceneObject& panel = AddCard(screen, "Panel", Background::Glass);
  RectOf(panel)
      .SetAnchors({0, 0}, {1, 0})
      .SetPivot({0.5f, 0})
      .SetSizeDelta({-2 * SCREEN_MARGIN, 0})
      .SetAnchoredPosition({0, SCREEN_MARGIN});
  panel.Get<ListLayout>()->InnerPadding.Top = TOUCH_TARGET_SIZE;
  auto& title = AddTitle(panel, Localise("SignIn/title"), Background::Glass);
  auto& help = AddText(panel, "Help", Localise("SignIn/help"), FormatOf(TextRole::Body, Background::Glass));
  auto& controller = root.Add<SignInMenuController>();
  controller.Title = &title;
  controller.Help = &help;
  controller.CloseButton = &AddCloseButton(panel, Background::Glass);
}

}  // namespace plom
