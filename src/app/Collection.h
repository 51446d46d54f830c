// New placemarks, and the info card of those that stand.
#pragma once

#include "MainScenePart.h"

namespace plom {

class Collection : public MainScenePart {
 public:
  void ShowDataCollectionScreen() {
    Missing("data collection"), TriggerEvent(MainSceneEvent::CloseDataCollectionRequested);
  }
  void HideDataCollectionScreen() {}
  void LoadTemplatesCacheForCompany() { Missing("the templates of new placemarks"); }
  void ShowInfoCard() { Missing("the info card"), TriggerEvent(MainSceneEvent::CloseInfoCardRequested); }
  void DestroyInfocard() {}
  void HideHighlightedPlacemark() {}
};

}  // namespace plom
