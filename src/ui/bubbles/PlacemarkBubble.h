// Bubbles that describe a placemark by its symbol, layer, name and colour.
#pragma once

#include "Animation.h"
#include "Button.h"
#include "IInfoBubble.h"
#include "PlacemarkController.h"
#include "SymbolController.h"

namespace plom {

// Returns the placemark to which a scene object belongs, or null.
PlacemarkController* PlacemarkOf(const SceneObject* hitObject);

class PlacemarkBubble : public Component, public IInfoBubble {
 public:
  // Show the names of the layer and the placemark. If one of these names is missing, UpperText shows the other name.
  Ref<TextGraphic> UpperText, LowerText;
  Ref<SymbolController> Symbol;
  Ref<ImageGraphic> PlacemarkColor;
  Event<> PlacemarkSelectionEvent;

  void InfoBubbleButtonClick() { PlacemarkSelectionEvent.Invoke(); }  // called when the user taps the bubble

 protected:
  // Shows the placemark under the cursor. If the cursor is not on a placemark, the bubble keeps its content.
  void DescribePlacemarkUnderCursor(const ICursorState& cursorState);
  virtual void ShowNames(const std::string& layerName, const std::string& placemarkName) = 0;
};

// Describes the placemark under the cursor, and fades in and out. If the bubble shows only one name, UpperText has the
// height of two lines.
class PlacemakInfoBubble : public PlacemarkBubble {
 public:
  static constexpr float LINE_HEIGHT = 22;  // canvas units

  void Show(const ICursorState& hitObject) override;
  void Hide() override { Visible(false); }
  void Visible(bool state) override;
  void HideBubbleHandler() { Object().SetActive(false); }  // called at the end of the animation "Hide"

  void OnCreated() override;

 protected:
  void ShowNames(const std::string& layerName, const std::string& placemarkName) override;
};

// Shows the placemark to which the user can link a tag or a note.
class LinkObjectInfoBubble : public PlacemarkBubble {
 public:
  void Show(const ICursorState& hitObject) override;
  void Hide() override { Object().SetActive(false); }
  void Visible(bool) override { Object().SetActive(true); }  // always shows the bubble
  void SetPlacemarkFeatureLayerName(std::string name) { UpperText->SetText(std::move(name)); }
  void SetPlacemarkId(std::string id) { LowerText->SetText(std::move(id)); }

 protected:
  void ShowNames(const std::string& layerName, const std::string& placemarkName) override;
};

// Add a bubble with all its widgets to an empty rectangle. AddCalloutBubbles() accepts either function as its argument.
void BuildPlacemakInfoBubble(SceneObject& bubbleArea);
void BuildLinkObjectInfoBubble(SceneObject& bubbleArea);

// Adds the animations "Show" and "Hide", which fade an object in and out. Calls onHidden at the end of "Hide".
Animator& AddFadeAnimations(SceneObject& object, std::function<void()> onHidden);
// Plays the animation "Show" or "Hide" of AddFadeAnimations(). A completely visible object is not faded in again.
void FadeInOrOut(SceneObject& object, bool isShown);

}  // namespace plom
