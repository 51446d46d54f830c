#include "UndoRedo.h"

namespace plom {

void PositionUndoRedoManager::RememberCommand(UndoRedoCommand command) {
  if (_undo.size() >= MAX_COMMANDS_COUNT) _undo.pop_front();
  _undo.push_back(std::move(command));
  _redo.clear();
  StateChanged.Invoke();
}

void PositionUndoRedoManager::RunLastCommand(Commands& from, Commands& to,
                                             std::function<void()> UndoRedoCommand::*action) {
  if (from.empty()) return;
  to.push_back(std::move(from.back()));
  from.pop_back();
  const auto function = to.back().*action;
  function();
  StateChanged.Invoke();
}

void PositionUndoRedoManager::Clear() {
  _undo.clear();
  _redo.clear();
  StateChanged.Invoke();
}

void UndoRedoMenu::OnCreated() {
  UndoButton->Clicked.AddListener(this, [this] { Commands.Undo(); });
  RedoButton->Clicked.AddListener(this, [this] { Commands.Redo(); });
  Commands.StateChanged.AddListener(this, &UndoRedoMenu::UpdateUndoRedoInteractability);
  UpdateUndoRedoInteractability();
}

void UndoRedoMenu::SetInteractability(bool state) {
  _isInteractability = state;
  UpdateUndoRedoInteractability();
}

void UndoRedoMenu::UpdateUndoRedoInteractability() {
  UndoButton->SetInteractable(_isInteractability && Commands.CanUndo());
  RedoButton->SetInteractable(_isInteractability && Commands.CanRedo());
}

}  // namespace plom
