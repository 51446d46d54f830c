// The screen on which the user aims at a placemark to link it, and the row of a form that shows the linked placemark.
#pragma once

#include "ButtonPairController.h"
#include "ICursorState.h"
#include "PlacemarkBubble.h"
#include "TypedEvents.h"

namespace plom {

class LinkerTagController : public Component {
 public:
  PlacemarkSelectedEvent PlacemarkSelected;

  Ref<SceneObject> HighlightedCursor;  // visible while the cursor is on a placemark
  Ref<plom::LinkObjectInfoBubble> LinkObjectInfoBubble;
  Ref<Button> SelectButton, CancelButton;

  void Initialize(const Ref<ICursorState>& cursorState);
  void OnPlacemarkSelectButtonClick();  // does nothing if the cursor is on no placemark

  void OnCreated() override;
  void OnEveryFrame() override;

 private:
  PlacemarkPtr DisplayedPlacemark() const;  // the placemark in the bubble; may be null

  Ref<ICursorState> _cursorState;
  Ref<SceneObject> _objectUnderCursor;
  bool _wasCursorOnObject = false;
};

// Adds the screen to a canvas, hidden at first.
LinkerTagController& AddPlacemarkPicker(SceneObject& screenRoot);

class LinkedPlacemarkPreviewController : public Component {
 public:
  Ref<ButtonPairController> LinkButtonPair;  // the form handles its buttons
  Ref<SymbolController> PlacemarkSymbol;
  Ref<TextGraphic> PlacemarkName, PlacemarkId;  // hidden if empty

  void Show(const PlacemarkBaseDataViewModel& model);
  void Show(const std::string& id);  // shows only the id, for a placemark that is not loaded
  void Hide() { LinkButtonPair->SetIsMediaRecorded(false); }
  bool IsPreviewActive() const { return LinkButtonPair->IsMediaRecorded(); }

 private:
  void Show(const std::string& name, const std::string& id);
};

LinkedPlacemarkPreviewController& AddLinkedPlacemark(SceneObject& list);

}  // namespace plom
