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
  Ref<TextGraphic> Layer, Id;  // upper and lower line
  Ref<SymbolController> Symbol;
  Ref<ImageGraphic> PlacemarkColor;
  Event<> PlacemarkSelectionEvent;

  void InfoBubbleButtonClick() { PlacemarkSelectionEvent.Invoke(); }  // called when the user taps the bubble

 protected:
  // Describes the placemark under the cursor. If there is none, the content stays as it is.
  void Fill(const ICursorState& hitObject);
  virtual void ShowLines(const std::string& layerName, const std::string& name) = 0;
};

// Describes the object under the cursor. A single text gets the height of both lines. The bubble fades in and out.
class PlacemakInfoBubble : public PlacemarkBubble {
 public:
  static constexpr float LINE_HEIGHT = 22;  // canvas units

  void Show(const ICursorState& hitObject) override;
  void Hide() override { Visible(false); }
  void Visible(bool state) override;
  void HideBubbleHandler() { Object().SetActive(false); }  // called at the end of the animation "Hide"

  void OnCreated() override;

 protected:
  void ShowLines(const std::string& layerName, const std::string& name) override;
};

// Shows to which object a tag or a note will be linked.
class LinkObjectInfoBubble : public PlacemarkBubble {
 public:
  void Show(const ICursorState& hitObject) override;
  void Hide() override { Object().SetActive(false); }
  void Visible(bool) override { Object().SetActive(true); }
  void SetPlacemarkFeatureLayerName(std::string name) { Layer->SetText(std::move(name)); }
  void SetPlacemarkId(std::string id) { Id->SetText(std::move(id)); }

 protected:
  void ShowLines(const std::string& layerName, const std::string& name) override;
};

// Add a bubble to an empty rectangle, which AddBubblePlaces() creates, or to another one of the same size.
void BuildPlacemakInfoBubble(SceneObject& place);
void BuildLinkObjectInfoBubble(SceneObject& place);

// Adds the animations "Show" and "Hide", which fade an object in and out. Calls onHidden at the end of "Hide".
Animator& AddFading(SceneObject& object, std::function<void()> onHidden);
// Plays "Show" or "Hide" instead of the current animation. If the object is completely visible, "Show" is not played.
void PlayFading(SceneObject& object, bool isShown);

}  // namespace plom
