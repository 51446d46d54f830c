#include "DialogScreenController.h"

#include "Culture.h"
#include "Localisation.h"
#include "Screens.h"

namespace plom {
namespace {

constexpr std::size_t COLUMN_BUTTON_COUNT = 3, ROW_BUTTON_COUNT = 2;

SceneObject& AddQuestionCard(SceneObject& dialogBackground, const char* name, std::size_t buttonCount,
                             bool isVertical) {
  SceneObject& card = AddCard(dialogBackground, name);
  AddText(card, "Header", "", FormatOf(TextRole::Heading));
  SceneObject& buttonContainer = AddRectangle(card, "Container");
  auto& buttonLayout = buttonContainer.Add<ListLayout>();
  buttonLayout.IsVertical = isVertical;
  buttonLayout.Spacing = SCREEN_SPACING;
  buttonLayout.ExpandsWidth = true;
  const ButtonRole answerButtonRole = isVertical ? ButtonRole::Main : ButtonRole::Danger;
  for (std::size_t i = 0; i < buttonCount; ++i)
    AddActionButton(buttonContainer, "Button", "", i == 0 ? ButtonRole::Other : answerButtonRole);
  return card;
}

}  // namespace

void DialogScreenController::OnCreated() {
  SubscribeToButtons(*VerticalLayout);
  SubscribeToButtons(*HorizontalLayout);
}

void DialogScreenController::SubscribeToButtons(SceneObject& layout) {
  const auto& buttonObjects = layout.FindChild("Container")->Children();
  for (std::size_t i = 0; i < buttonObjects.size(); ++i)
    buttonObjects[i]->Get<Button>()->Clicked.AddListener(this, [this, i] {
      if (i >= _buttons.size()) return;
      const auto action = _buttons[i].OnClick;  // a copy, because the action may clear _buttons
      if (action) action();
    });
}

void DialogScreenController::ShowDialog(const std::string& headerText, ButtonsLayout layout,
                                        std::vector<DialogButtonDto> buttons) {
  VerticalLayout->SetActive(false);
  HorizontalLayout->SetActive(false);
  SceneObject& visibleLayout = layout == ButtonsLayout::Vertical ? *VerticalLayout : *HorizontalLayout;
  const auto& buttonObjects = visibleLayout.FindChild("Container")->Children();
  if (buttonObjects.size() < buttons.size())
    return _log->LogError("[DialogScreenController]: This dialog can`t have more than 3 elements");

  Object().SetAsLastSibling();
  Object().SetActive(true);
  visibleLayout.SetActive(true);
  visibleLayout.FindChild("Header")->Get<TextGraphic>()->SetText(headerText);
  for (std::size_t i = 0; i < buttonObjects.size(); ++i) {
    buttonObjects[i]->SetActive(i < buttons.size());
    buttonObjects[i]->GetInChildren<TextGraphic>(true)->SetText(i < buttons.size() ? buttons[i].Name : "");
  }
  _buttons = std::move(buttons);
}

void DialogScreenController::Ask(const std::string& question, const std::string& answer, std::function<void()> onAnswer,
                                 std::function<void()> onCancel) {
  const auto hideDialogThenCall = [this](std::function<void()> action) {
    return [this, action = std::move(action)] {
      HideDialog();
      if (action) action();
    };
  };
  ShowDialog(question, ButtonsLayout::Horizontal,
             {{ToUpperForUser(Localise("Labels/cancel_label")), hideDialogThenCall(std::move(onCancel))},
              {ToUpperForUser(answer), hideDialogThenCall(std::move(onAnswer))}});
  SetAnswerButtonColour(DANGER_COLOUR);
}

void DialogScreenController::AskToConfirm(const std::string& question, const std::string& answer,
                                          std::function<void()> onAnswer) {
  Ask(question, answer, std::move(onAnswer));
  SetAnswerButtonColour(ACCENT_COLOUR);
}

void DialogScreenController::SetAnswerButtonColour(Colour colour) const {
  HorizontalLayout->FindChild("Container")->Children().back()->Get<ImageGraphic>()->SetTint(colour);
}

void DialogScreenController::AskToDiscard(std::function<void()> onDiscard, std::function<void()> onCancel) {
  Ask(Localise("Labels/tag_discard_changes_title_label"), Localise("Labels/tag_discard_changes_button_label"),
      std::move(onDiscard), std::move(onCancel));
}

void DialogScreenController::HideDialog() {
  _buttons.clear();
  Object().SetActive(false);
}

DialogScreenController& AddConfirmationDialog(SceneObject& screenRoot) {
  auto& dialogBackground = AddImage(screenRoot, "ConfirmationDialog", DIMMING_COLOUR);
  RectOf(dialogBackground.Object()).FillParent();
  dialogBackground.Object().SetActive(false);
  SceneObject& verticalCard = AddQuestionCard(dialogBackground.Object(), "Vertical", COLUMN_BUTTON_COUNT, true);
  SceneObject& horizontalCard = AddQuestionCard(dialogBackground.Object(), "Horizontal", ROW_BUTTON_COUNT, false);
  auto& dialog = dialogBackground.Object().Add<DialogScreenController>();
  dialog.VerticalLayout = &verticalCard;
  dialog.HorizontalLayout = &horizontalCard;
  return dialog;
}

}  // namespace plom
