#include "DialogScreenController.h"

#include "Culture.h"
#include "Localisation.h"
#include "Screens.h"

namespace plom {
namespace {

constexpr std::size_t COLUMN_SLOTS = 3, ROW_SLOTS = 2;

SceneObject& AddLayout(SceneObject& shade, const char* name, std::size_t slots, bool isVertical) {
  SceneObject& card = AddCard(shade, name);
  AddText(card, "Header", "", FormatOf(TextRole::Heading));
  SceneObject& container = AddRectangle(card, "Container");
  auto& list = container.Add<ListLayout>();
  list.IsVertical = isVertical;
  list.Spacing = SCREEN_SPACING;
  list.ExpandsWidth = true;
  const ButtonRole answer = isVertical ? ButtonRole::Main : ButtonRole::Danger;
  for (std::size_t i = 0; i < slots; ++i) AddAction(container, "Button", "", i == 0 ? ButtonRole::Other : answer);
  return card;
}

}  // namespace

void DialogScreenController::OnCreated() {
  SubscribeToButtons(*VerticalLayout);
  SubscribeToButtons(*HorizontalLayout);
}

void DialogScreenController::SubscribeToButtons(SceneObject& layout) {
  const auto& slots = layout.FindChild("Container")->Children();
  for (std::size_t i = 0; i < slots.size(); ++i)
    slots[i]->Get<Button>()->Clicked.AddListener(this, [this, i] {
      if (i >= _buttons.size()) return;
      const auto action = _buttons[i].OnClick;  // a copy, because HideDialog clears _buttons
      if (action) action();
    });
}

void DialogScreenController::ShowDialog(const std::string& headerText, ButtonsLayout layout,
                                        std::vector<DialogButtonDto> buttons) {
  VerticalLayout->SetActive(false);
  HorizontalLayout->SetActive(false);
  SceneObject& visibleLayout = layout == ButtonsLayout::Vertical ? *VerticalLayout : *HorizontalLayout;
  const auto& slots = visibleLayout.FindChild("Container")->Children();
  if (slots.size() < buttons.size())
    return _log->LogError("[DialogScreenController]: This dialog can`t have more than 3 elements");

  Object().SetAsLastSibling();
  Object().SetActive(true);
  visibleLayout.SetActive(true);
  visibleLayout.FindChild("Header")->Get<TextGraphic>()->SetText(headerText);
  for (std::size_t i = 0; i < slots.size(); ++i) {
    slots[i]->SetActive(i < buttons.size());
    slots[i]->GetInChildren<TextGraphic>(true)->SetText(i < buttons.size() ? buttons[i].Name : "");
  }
  _buttons = std::move(buttons);
}

void DialogScreenController::Ask(const std::string& question, const std::string& answer, std::function<void()> onAnswer,
                                 std::function<void()> onCancel) {
  const auto hideThenCall = [this](std::function<void()> action) {
    return [this, action = std::move(action)] {
      HideDialog();
      if (action) action();
    };
  };
  ShowDialog(question, ButtonsLayout::Horizontal,
             {{ToUpperForUser(Localise("Labels/cancel_label")), hideThenCall(std::move(onCancel))},
              {ToUpperForUser(answer), hideThenCall(std::move(onAnswer))}});
  SetAnswerColour(DANGER_COLOUR);
}

void DialogScreenController::AskToConfirm(const std::string& question, const std::string& answer,
                                          std::function<void()> onAnswer) {
  Ask(question, answer, std::move(onAnswer));
  SetAnswerColour(ACCENT_COLOUR);
}

void DialogScreenController::SetAnswerColour(Colour colour) const {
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
  auto& shade = AddImage(screenRoot, "ConfirmationDialog", SHADE_COLOUR);
  RectOf(shade.Object()).Stretch();
  shade.Object().SetActive(false);
  SceneObject& column = AddLayout(shade.Object(), "Vertical", COLUMN_SLOTS, true);
  SceneObject& row = AddLayout(shade.Object(), "Horizontal", ROW_SLOTS, false);
  auto& dialog = shade.Object().Add<DialogScreenController>();
  dialog.VerticalLayout = &column;
  dialog.HorizontalLayout = &row;
  return dialog;
}

}  // namespace plom
