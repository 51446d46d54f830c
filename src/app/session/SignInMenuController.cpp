#include "SignInMenuController.h"

#include "CanvasSafeArea.h"
#include "Localisation.h"

namespace plom {

void SignInMenuController::OnCreated() {
  CloseButton->Clicked.AddListener(this, [this] { CloseSignInRequested.Invoke(); });
}

void SignInMenuController::InitData(bool allowToClose) { CloseButton->Object().SetActive(allowToClose); }

// A sheet at the bottom: the rest is free for the camera image.
void BuildSignInMenu(SceneObject& root) {
  constexpr float MARGIN = 16, CLOSE_SIZE = 44;  // canvas units
  constexpr Colour PANEL{0.09f, 0.12f, 0.16f, 0.88f};

  SceneObject& screen = AddScreen(root, 20);
  auto& panel = AddImage(screen, "Panel", PANEL);
  panel.SetSprite(RoundedSprite(14));
  RectOf(panel.Object())
      .SetAnchors({0, 0}, {1, 0})
      .SetPivot({0.5f, 0})
      .SetSizeDelta({-2 * MARGIN, 0})
      .SetAnchoredPosition({0, MARGIN});
  auto& texts = panel.Object().Add<ListLayout>();
  texts.Inside = {MARGIN, MARGIN, MARGIN, MARGIN};
  texts.Spacing = MARGIN / 2;
  panel.Object().Add<ContentFitter>();
  AddText(panel.Object(), "Title", Localise("SignIn/title"), {.Size = 24, .Style = FontStyle::Bold, .Tint = WHITE});
  AddText(panel.Object(), "Help", Localise("SignIn/help"), {.Size = 17, .Tint = WHITE});

  auto& close = AddButton(panel.Object(), "Close", "×");
  close.Object().Get<ImageGraphic>()->SetTint(CLEAR);
  close.Object().GetInChildren<TextGraphic>(true)->SetFormat(
      {.Size = 28, .Alignment = TextAlignment::Centre, .Tint = WHITE});
  close.Object().Add<LayoutElement>().IsIgnored = true;
  RectOf(close.Object()).Place({1, 1}, Vector2(CLOSE_SIZE), Vector2(-4));
  root.Add<SignInMenuController>().CloseButton = &close;
}

}  // namespace plom
