// Makes the marker of a selected point twice as large. It keeps its colour.
#pragma once

#include "IHighlighter.h"

namespace plom {

class MobileMapObjectHighlighter : public IHighlighter {
 public:
  Ref<SceneObject> HighlightObject(SceneObject& object, Colour colour, const std::string& shader) override;
  void UndoHighlightObject() override;
  // The map does neither: both throw std::logic_error.
  void HideHighlightObject() override;
  void ShowHighlightObject() override;

 private:
  Ref<SceneObject> _selectedPlacemark;
};

}  // namespace plom
