// The bubbles that tell about a placemark: its symbol, its layer, its name and its colour.
#pragma once

#include "Animation.h"
#include "Button.h"
#include "IInfoBubble.h"
#include "PlacemarkController.h"
#include "SymbolController.h"

namespace plom {

// The placemark that an object of the scene belongs to, or none.
PlacemarkController* PlacemarkOf(const SceneObject* hitObject);

class PlacemarkBubble : public Component, public IInfoBubble {
 public:
  Ref<TextGraphic> Layer, Id;  // the upper line and the lower one
  Ref<SymbolController> Symbol;
  Ref<ImageGraphic> PlacemarkColor;
  Event<> PlacemarkSelectionEvent;

  void InfoBubbleButtonClick() { PlacemarkSelectionEvent.Invoke(); }  // a tap on it

 protected:
  // What was shown stays for an object without a placemark.
  void Fill(const ICursorState& hitObject);
  virtual void ShowLines(const std::string& layerName, const std::string& name) = 0;
};

// Follows the cursor; one text alone takes the room of both. It fades in and out.
class PlacemakInfoBubble : public PlacemarkBubble {
 public:
  static constexpr float LINE_HEIGHT = 22;  // canvas units

  void Show(const ICursorState& hitObject) override;
  void Hide() override { Visible(false); }
  void Visible(bool state) override;
  void HideBubbleHandler() { Object().SetActive(false); }  // at the end of "Hide"

  void OnCreated() override;

 protected:
  void ShowLines(const std::string& layerName, const std::string& name) override;
};

// Tells what a tag or a note is being linked to.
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

// For AddBubblePlaces, or for any rectangle as large as such a place.
void BuildPlacemakInfoBubble(SceneObject& place);
void BuildLinkObjectInfoBubble(SceneObject& place);

// Fades an object in and out under the names "Show" and "Hide"; the second one ends with the call. Playing one while
// the other runs takes its place, and what is shown already is not shown anew.
Animator& AddFading(SceneObject& object, std::function<void()> onHidden);
void PlayFading(SceneObject& object, bool isShown);

}  // namespace plom
