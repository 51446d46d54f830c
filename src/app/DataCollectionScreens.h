// New placemarks: their templates, and the screen on which they are made.
#pragma once

#include "DataCollectionMenuController.h"
#include "MainScenePart.h"

namespace plom {

class DataCollectionScreens : public MainScenePart {
 public:
  void OnCreated() override;

  void LoadTemplatesCacheForCompany();
  void ShowDataCollectionScreen();
  void HideDataCollectionScreen();

 private:
  Ref<TemplatesCacheProvider> _templates;
  Ref<SceneObject> _dataCollectionMenu;
};

}  // namespace plom
