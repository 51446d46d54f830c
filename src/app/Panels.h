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
  void ShowMenuButton() { _sceneHud->ShowMenuButton(); }
  void InitialezeSceneHudAccuracyBubble();
  void ShowInfoBubble() { _infoBubble->Show(true); }
  void HideInfoBubble() { _infoBubble->Hide(); }
  void ShowPlacemarkInformationHUD();
  void HidePlacemarkInformationHUD();
  void ShowSceneSlider();
  void HideSceneSlider();
  void SuspendSceneSlider();  // with its effect, until it is shown again
  void ShowToolsBubble() { _infoBubble->SetDefaultState(InfoBubbleState::SceneToolsBubble); }
  void ShowScenePanels();  // all of them
  void HideScenePanels();

  void ApplyOptions();  // after each load
  void UpdateLanguage() { _information->UpdateTranslateCursorInfo(); }
  void ShowUploadCount(const std::shared_ptr<IRealityCapturesUploadHistory>& history);  // on the ways to them; once

 private:
  struct SceneSlider {
    Ref<SliderController> Control;
    std::shared_ptr<class StoredFloatData> Effect;
    float None = 0;  // its value without an effect
  };
  void ListenToOptions();
  void ListenToPanels();
  void AddSlider(SceneSlider& slider, void (*build)(SceneObject&), const char* name,
                 const std::shared_ptr<StoredFloatData>& effect, float none);
  void InitInformation();
  void CollapseAccuracyBubbleToSimpeView();
  void ResetSceneSliders();
  static void ChangeSliderState(const SceneSlider& slider, bool isActive);

  Ref<ICursorState> _cursor;
  Ref<SceneHUDController> _sceneHud;
  Ref<InfoBubbleController> _infoBubble;
  Ref<PlacemarkInformationHUDController> _information;
  SceneSlider _transparency, _crossSection;
};

}  // namespace plom
