// Rooms that are not built yet, as far as the scene asks them: they answer, and show nothing.
#pragma once

#include "IHighlighter.h"
#include "Routine.h"

namespace plom {

class StubHighlighter : public IHighlighter {
 public:
  Ref<SceneObject> HighlightObject(SceneObject&, Colour, const std::string&) override { return {}; }
  void UndoHighlightObject() override {}
  void HideHighlightObject() override {}
  void ShowHighlightObject() override {}
};

// Models around a place.
inline Routine LoadBim() { co_return; }

}  // namespace plom
