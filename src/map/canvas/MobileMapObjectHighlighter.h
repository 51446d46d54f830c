// Doubles the size of a selected point's marker. The colour stays the same.
#pragma once

#include "IHighlighter.h"

namespace plom {

class MobileMapObjectHighlighter : public IHighlighter {
 public:
  Ref<SceneObject> HighlightObject(SceneObject& object, Colour colour, const std::string& shader) override;
  void UndoHighlightObject() override;
  // The map does not use these two methods, so they throw std::logic_error.
  void HideHighlightObject() override;
  void ShowHighlightObject() override;

 private:
  Ref<SceneObject> _selectedPlacemark;
};

}  // namespace plom
