// A question to be answered before anything else: a header and a few buttons. A click runs the button's action, which
// hides the dialog itself.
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
  // Each with a text "Header" and its button slots below "Container": three in a column, two in a row.
  Ref<SceneObject> VerticalLayout, HorizontalLayout;

  // The cancelling button first. With more buttons than slots nothing is shown, and the log says so.
  void ShowDialog(const std::string& headerText, ButtonsLayout layout, std::vector<DialogButtonDto> buttons);
  // Whether something may be lost: "Cancel" and the answer that destroys it, in red. Either hides the dialog, and then
  // does what is given.
  void Ask(const std::string& question, const std::string& answer, std::function<void()> onAnswer,
           std::function<void()> onCancel = {});
  void AskToDiscard(std::function<void()> onDiscard, std::function<void()> onCancel = {});  // what was entered
  // The same where nothing is lost: the answer is blue.
  void AskToConfirm(const std::string& question, const std::string& answer, std::function<void()> onAnswer);
  void HideDialog();

  void OnCreated() override;

 private:
  void Listen(SceneObject& layout);
  void TintAnswer(Colour colour) const;

  std::vector<DialogButtonDto> _buttons;
  const LogPtr _log = LogManager::GetLogger<DialogScreenController>();
};

// Over everything on that screen's canvas; hidden until it asks.
DialogScreenController& AddConfirmationDialog(SceneObject& screenRoot);

}  // namespace plom
