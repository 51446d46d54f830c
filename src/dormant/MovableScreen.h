// Moves several rectangles up together, until an input field is above the soft keyboard. Also moves them back.
#pragma once

#include <vector>

#include "RectTransform.h"
#include "Routine.h"

namespace plom {

enum class MovingDirection { None, Up, Down };

class MovableScreen : public Component {
 public:
  std::vector<Ref<RectTransform>> ScreenObjectsToMove;
  float ScreenMovementSpeed = 2;  // movements per second: at 2, a movement takes half a second

  Routine MoveScreenAboveKeyboard(Ref<RectTransform> field, float paddings);
  void MoveScreenToDefaultPosition();  // also stops a running movement
  void ResetScreenMovement();
  void UpdateDefaultPositionValues();  // stores the current positions as the default positions

  void OnFirstFrame() override { UpdateDefaultPositionValues(); }

 private:
  static Routine MoveFieldAboveKeyboard(Ref<MovableScreen> screen, Ref<RectTransform> field, float paddings);
  static Routine AnimateObjectsUpwards(Ref<MovableScreen> screen, float distancePixels);

  MovingDirection _currentDirection = MovingDirection::None;
  std::vector<Vector2> _defaultPositions;  // anchored positions of ScreenObjectsToMove
};

}  // namespace plom
