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
  const auto commandFunction = to.back().*action;
  commandFunction();
  StateChanged.Invoke();
}

void PositionUndoRedoManager::Clear() {
  _undo.clear();
  _redo.clear();
  StateChanged.Invoke();
}

void UndoRedoMenu::OnCreated() {
  UndoButton->Clicked.AddListener(this, [this] { CommandHistory.Undo(); });
  RedoButton->Clicked.AddListener(this, [this] { CommandHistory.Redo(); });
  CommandHistory.StateChanged.AddListener(this, &UndoRedoMenu::UpdateUndoRedoInteractability);
  UpdateUndoRedoInteractability();
}

void UndoRedoMenu::SetInteractability(bool state) {
  _isInteractability = state;
  UpdateUndoRedoInteractability();
}

void UndoRedoMenu::UpdateUndoRedoInteractability() {
  UndoButton->SetInteractable(_isInteractability && CommandHistory.CanUndo());
  RedoButton->SetInteractable(_isInteractability && CommandHistory.CanRedo());
}

}  // namespace plom
