// Stacks an object's children, the toasts, where they keep off what the user works with, without being told: it looks
// at what stands on the screen, and takes the topmost place where nothing does, else one that leaves buttons and
// displays free, else the one where least lies beneath: anything else rather than a button.
#pragma once

#include <vector>

#include "Component.h"
#include "RectTransform.h"

namespace plom {

// On what counts as much as a display though it lies on a map.
class AvoidedByToasts : public Component {};

class ToastLayout : public Component {
 public:
  // The part of the screen that the largest sheet, menu or form takes: 0 to 1.
  float LargestSheetShare() const;

  void OnEndOfFrame() override;

 private:
  void TakePlace(const Rectangle& room, float scale, bool isNew);

  std::vector<Ref<SceneObject>> _toasts;  // from the upper one on
  Vector2 _corner{0};                     // upper left, from that of the object; canvas units
  float _width = 0;
  Vector2 _room{0};             // pixels
  double _nextLookSeconds = 0;  // frame time
};

}  // namespace plom
