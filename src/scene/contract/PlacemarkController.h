// A component of every placemark's object. It has the record, highlights the object, and reports when the user selects
// it.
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
  bool IsShowAfterUndohighlight = true;  // only for points: whether the object is visible after the highlight ends

  void HighlightObject(Colour colour, const std::string& highlightEffectShader);
  void UndoHighlightObject();
  // True if a copy of the object shows the highlight.
  bool HasHighlightedCopy() const { return _highlightedObject && _highlightedObject != &Object(); }
  // Hide and show a highlighted line. Both functions throw std::logic_error for points, and do nothing for areas.
  void HideHighlightedPlacemark();
  void ShowHighlightedPlacemark();

  // Logs the record and raises OnPlacemarkSelectRequested.
  void OnPointerClicked();
  // Does the same as OnPointerClicked() if the keyword is "select", in upper or lower case.
  void OnSpeechKeywordRecognized(std::string_view keyword);

  void CopyTo(Component& copy, const CopyMap& map) const override;

 private:
  void LogPlacemarkInfo() const;

  Ref<SceneObject> _highlightedObject;
};

}  // namespace plom
