// A dialog with a question and a few buttons, in front of everything else on its screen. A click on a button calls the
// button's OnClick, which must also hide the dialog.
#pragma once

#include <functional>
#include <string>
#include <vector>

#include "Colour.h"
#include "LogManager.h"
#include "SceneObject.h"

namespace plom {

struct DialogButtonDto {
  std::string Name;
  std::function<void()> OnClick;
};

enum class ButtonsLayout { Vertical, Horizontal };

class DialogScreenController : public Component {
 public:
  // The two variants of the dialog, with three buttons in a column or two in a row. Each variant has a text "Header"
  // and an object "Container", which contains the buttons.
  Ref<SceneObject> VerticalLayout, HorizontalLayout;

  // Shows a question with these buttons. The first button must cancel. If the layout has too few buttons, logs an
  // error, and shows no question.
  void ShowDialog(const std::string& headerText, ButtonsLayout layout, std::vector<DialogButtonDto> buttons);
  // Asks the user before an action that loses data. The dialog has a "Cancel" button and a red button with the answer.
  // A click hides the dialog, and then calls onCancel or onAnswer.
  void Ask(const std::string& question, const std::string& answer, std::function<void()> onAnswer,
           std::function<void()> onCancel = {});
  // Asks whether to discard the user's input.
  void AskToDiscard(std::function<void()> onDiscard, std::function<void()> onCancel = {});
  // Asks the user before an action that loses no data. The button with the answer is blue.
  void AskToConfirm(const std::string& question, const std::string& answer, std::function<void()> onAnswer);
  void HideDialog();

  void OnCreated() override;

 private:
  void SubscribeToButtons(SceneObject& layout);
  void SetAnswerButtonColour(Colour colour) const;

  std::vector<DialogButtonDto> _buttons;
  const LogPtr _log = LogManager::GetLogger<DialogScreenController>();
};

// Adds a hidden dialog to a screen.
DialogScreenController& AddConfirmationDialog(SceneObject& screenRoot);

}  // namespace plom
