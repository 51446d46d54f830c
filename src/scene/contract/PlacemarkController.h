// The component on every placemark's object: its record, its highlighter, and the wish to select it.
#pragma once

#include "Component.h"
#include "IHighlighter.h"
#include "PlacemarkData.h"

namespace plom {

class PlacemarkController : public Component {
 public:
  Event<PlacemarkController&> OnPlacemarkSelectRequested;
  PlacemarkPtr PlacemarkViewModel;
  std::shared_ptr<IHighlighter> Highlighter;
  bool IsShowAfterUndohighlight = true;

  void HighlightObject(Colour colour, const std::string& highlightEffectShader);
  void UndoHighlightObject();
  // Whether another object shows the highlight in place of this one.
  bool HasHighlightedCopy() const { return _highlightedObject && _highlightedObject != &Object(); }
  void HideHighlightedPlacemark();  // nothing without a highlighter, as the next
  void ShowHighlightedPlacemark();

  // Writes the record to the engine's log and asks for the selection.
  void OnPointerClicked();
  // "select", in any letter case, does the same.
  void OnSpeechKeywordRecognized(std::string_view keyword);

  void CopyTo(Component& copy, const CopyMap& map) const override;

 private:
  void LogPlacemarkInfo() const;

  Ref<SceneObject> _highlightedObject;
};

}  // namespace plom
