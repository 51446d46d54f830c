// Steps back and forth through what was done in a placement.
#pragma once

#include <deque>

#include "Button.h"
#include "Graphics2d.h"

namespace plom {

// Something that has been done already: both ways to repeat and to reverse it.
struct UndoRedoCommand {
  std::function<void()> Execute, UnExecute;
};

class PositionUndoRedoManager {
 public:
  static constexpr std::size_t MAX_COMMANDS_COUNT = 5;

  Event<> StateChanged;

  bool CanUndo() const { return !_undo.empty(); }
  bool CanRedo() const { return !_redo.empty(); }
  void RememberCommand(UndoRedoCommand command);  // forgets the oldest beyond five, and what could be repeated
  void Undo() { Step(_undo, _redo, &UndoRedoCommand::UnExecute); }
  void Redo() { Step(_redo, _undo, &UndoRedoCommand::Execute); }
  void Clear();

 private:
  using Commands = std::deque<UndoRedoCommand>;
  void Step(Commands& from, Commands& to, std::function<void()> UndoRedoCommand::*way);
  Commands _undo, _redo;  // the next one last
};

class UndoRedoMenu : public Component {
 public:
  Ref<Button> UndoButton, RedoButton;
  PositionUndoRedoManager Commands;

  void SetInteractability(bool state);
  void OnCreated() override;

 private:
  void UpdateUndoRedoInteractability();
  bool _isInteractability = true;
};

}  // namespace plom
