// Loads the templates for new placemarks, and opens the screen on which the user creates them.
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
  Ref<TemplatesCacheProvider> _templatesProvider;
  Ref<SceneObject> _dataCollectionMenu;
};

}  // namespace plom
