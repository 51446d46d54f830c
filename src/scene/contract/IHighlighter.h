// Highlights one placemark while it is selected.
#pragma once

#include <string>

#include "Colour.h"
#include "SceneObject.h"

namespace plom {

class IHighlighter {
 public:
  virtual ~IHighlighter() = default;
  // Returns the object that shows the highlight, or null.
  virtual Ref<SceneObject> HighlightObject(SceneObject& object, Colour colour, const std::string& shader) = 0;
  virtual void UndoHighlightObject() = 0;
  virtual void HideHighlightObject() = 0;
  virtual void ShowHighlightObject() = 0;
};

}  // namespace plom
