// Makes one placemark stand out while it is selected.
#pragma once

#include <string>

#include "Colour.h"
#include "SceneObject.h"

namespace plom {

class IHighlighter {
 public:
  virtual ~IHighlighter() = default;
  // What was drawn for it, or none.
  virtual Ref<SceneObject> HighlightObject(SceneObject& object, Colour colour, const std::string& shader) = 0;
  virtual void UndoHighlightObject() = 0;
  virtual void HideHighlightObject() = 0;
  virtual void ShowHighlightObject() = 0;
};

}  // namespace plom
