// The buttons and displays over the scene: accuracy, tools, information about the placemark at the cursor, and sliders.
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

  InfoBubbleController& InfoBubble() const { return *_infoBubble; }  // other parts add their bubbles to it

  void ShowSceneScreenInfoPanel();  // shows the buttons and displays over the scene
  void HideSceneScreenInfoPanel();
  void ShowMenuButton() { _sceneHud->ShowMenuButton(); }
  void InitialezeSceneHudAccuracyBubble();
  void ShowInfoBubble() { _infoBubble->Show(true); }
  void HideInfoBubble() { _infoBubble->Hide(); }
  void ShowPlacemarkInformationHUD();
  void HidePlacemarkInformationHUD();
  void ShowSceneSlider();
  void HideSceneSlider();
  void SuspendSceneSlider();  // hides the slider and switches off its effect, until ShowSceneSlider()
  void ShowToolsBubble() { _infoBubble->SetDefaultState(InfoBubbleState::SceneToolsBubble); }
  void ShowScenePanels();
  void HideScenePanels();

  void ApplyOptions();  // call it after each loading of the options
  void UpdatePlacemarkHudLanguage() { _placemarkHud->UpdateTranslateCursorInfo(); }
  // On the tools button, shows how many recordings are not uploaded yet. Call it only once.
  void ShowUploadCount(const std::shared_ptr<IRealityCapturesUploadHistory>& history);

 private:
  struct SceneSlider {
    Ref<SliderController> Controller;
    std::shared_ptr<class StoredFloatData> AppliedValue;  // the scene is drawn with this value
    float NeutralValue = 0;                               // with this value, the slider has no effect
  };
  void ListenToOptions();
  void ListenToPanels();
  void AddSlider(SceneSlider& slider, void (*build)(SceneObject&), const char* name,
                 const std::shared_ptr<StoredFloatData>& appliedValue, float neutralValue);
  void ApplyOptionsToPlacemarkHud();
  void CollapseAccuracyBubbleToSimpeView();
  void ResetSceneSliders();
  static void ChangeSliderState(const SceneSlider& slider, bool isActive);

  Ref<ICursorState> _cursor;
  Ref<SceneHUDController> _sceneHud;
  Ref<InfoBubbleController> _infoBubble;
  Ref<PlacemarkInformationHUDController> _placemarkHud;
  SceneSlider _transparencySlider, _crossSectionSlider;
};

}  // namespace plom
