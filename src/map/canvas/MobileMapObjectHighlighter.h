// Doubles the size of a selected point's marker. The colour stays the same.
#pragma once

#include "IHighlighter.h"

namespace plom {

class MobileMapObjectHighlighter : public IHighlighter {
 public:
  Ref<SceneObject> HighlightObject(SceneObject& object, Colour colour, const std::string& shader) override;
  void UndoHighlightObject() override;
  // Not used by the map. Both throw std::logic_error.
  void HideHighlightObject() override;
  void ShowHighlightObject() override;

 private:
  Ref<SceneObject> _selectedPlacemark;
};

}  // namespace plom
