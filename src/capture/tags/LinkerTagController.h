// The screen on which the user aims at a placemark and chooses it, and the line of a form that shows the chosen one.
#pragma once

#include "ButtonPairController.h"
#include "ICursorState.h"
#include "PlacemarkBubble.h"
#include "TypedEvents.h"

namespace plom {

class LinkerTagController : public Component {
 public:
  PlacemarkSelectedEvent PlacemarkSelected;

  Ref<SceneObject> HighlightedCursor;  // shown while the cursor rests on a placemark, as the bubble
  Ref<plom::LinkObjectInfoBubble> LinkObjectInfoBubble;
  Ref<Button> SelectButton, CancelButton;

  void Initialize(const Ref<ICursorState>& cursorState);
  void OnPlacemarkSelectButtonClick();  // nothing happens where there is no placemark

  void OnCreated() override;
  void OnEveryFrame() override;

 private:
  PlacemarkPtr ToldPlacemark() const;  // by the bubble; or none

  Ref<ICursorState> _cursorState;
  Ref<SceneObject> _lastHitObject;
  bool _wasGazing = false;
};

// Over a screen's whole canvas; hidden until it is asked for.
LinkerTagController& AddPlacemarkPicker(SceneObject& screenRoot);

class LinkedPlacemarkPreviewController : public Component {
 public:
  Ref<ButtonPairController> Pair;  // whose first button asks for the picker
  Ref<SymbolController> Symbol;
  Ref<TextGraphic> PlacemarkName, PlacemarkId;  // shown unless they are empty

  void Show(const PlacemarkBaseDataViewModel& model);
  void Show(const std::string& id);  // of one that is not loaded
  void Hide() { Pair->SetIsMediaRecorded(false); }
  bool IsPreviewActive() const { return Pair->IsMediaRecorded(); }

 private:
  void Show(const std::string& name, const std::string& id);
};

LinkedPlacemarkPreviewController& AddLinkedPlacemark(SceneObject& list);

}  // namespace plom
