// The displays over the scene.
#pragma once

#include "InfoBubbleController.h"
#include "MainScenePart.h"
#include "PlacemarkInformationHUDController.h"
#include "SceneHUDController.h"
#include "SceneSliders.h"

namespace plom {

class Panels : public MainScenePart {
 public:
  void OnCreated() override;
  void OnFirstFrame() override;

  InfoBubbleController& InfoBubble() const { return *_infoBubble; }  // where tags and the pit bring theirs

  void ShowSceneScreenInfoPanel();
  void HideSceneScreenInfoPanel();
  void InitialezeSceneHudAccuracyBubble();
  void ShowInfoBubble() { _infoBubble->Show(true); }
  void HideInfoBubble() { _infoBubble->Hide(); }
  void ShowPlacemarkInformationHUD();
  void HidePlacemarkInformationHUD();
  void ShowSceneSlider();
  void HideSceneSlider();
  void ShowToolsBubble() { _infoBubble->SetDefaultState(InfoBubbleState::SceneToolsBubble); }
  void ShowScenePanels();  // all of them
  void HideScenePanels();

  void ApplyOptions();  // after each load
  void Translate() { _information->UpdateTranslateCursorInfo(); }
  void CountUploads(const std::shared_ptr<IRealityCapturesUploadHistory>& history);  // on the ways to them; once

 private:
  void ListenToOptions();
  void ListenToPanels();
  void AddSlider(Ref<SliderController>& slider, void (*build)(SceneObject&), const char* name,
                 const std::shared_ptr<class StoredFloatData>& value, float initial);
  void InitInformation();
  void CollapseAccuracyBubbleToSimpeView();
  void ResetSceneSliders();
  void ChangeCrossSectionSliderState(bool isActive);

  Ref<ICursorState> _cursor;
  Ref<SceneHUDController> _sceneHud;
  Ref<InfoBubbleController> _infoBubble;
  Ref<PlacemarkInformationHUDController> _information;
  Ref<SliderController> _transparencySlider, _crossSectionSlider;
};

}  // namespace plom
