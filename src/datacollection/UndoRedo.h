// Undo and redo for the changes in a placement.
#pragma once

#include <deque>

#include "Button.h"
#include "Graphics2d.h"

namespace plom {

// A change that has already been made, with functions that repeat and undo the change.
struct UndoRedoCommand {
  std::function<void()> Execute, UnExecute;
};

class PositionUndoRedoManager {
 public:
  static constexpr std::size_t MAX_COMMANDS_COUNT = 5;

  Event<> StateChanged;

  bool CanUndo() const { return !_undo.empty(); }
  bool CanRedo() const { return !_redo.empty(); }
  void RememberCommand(UndoRedoCommand command);  // stores the last five commands for undo, and clears redo
  void Undo() { RunLastCommand(_undo, _redo, &UndoRedoCommand::UnExecute); }
  void Redo() { RunLastCommand(_redo, _undo, &UndoRedoCommand::Execute); }
  void Clear();

 private:
  using Commands = std::deque<UndoRedoCommand>;
  void RunLastCommand(Commands& from, Commands& to, std::function<void()> UndoRedoCommand::*action);
  Commands _undo, _redo;  // the next command to undo or redo is at the end
};

class UndoRedoMenu : public Component {
 public:
  Ref<Button> UndoButton, RedoButton;
  PositionUndoRedoManager CommandHistory;

  void SetInteractability(bool state);
  void OnCreated() override;

 private:
  void UpdateUndoRedoInteractability();
  bool _isInteractability = true;
};

}  // namespace plom
