// New placemarks, and the info card of those that stand.
#pragma once

#include "DataCollectionMenuController.h"
#include "MainScenePart.h"
#include "MobileInfocardController.h"

namespace plom {

class Collection : public MainScenePart {
 public:
  void OnCreated() override;

  void LoadTemplatesCacheForCompany();
  void ShowDataCollectionScreen();
  void HideDataCollectionScreen();

  void ShowInfoCard();
  void DestroyInfocard();
  void HideHighlightedPlacemark() { HighlightLine(&PlacemarkController::HideHighlightedPlacemark); }
  void ShowHighlightedPlacemark() { HighlightLine(&PlacemarkController::ShowHighlightedPlacemark); }

 private:
  void PlacemarkLoaded(const Task<PlacemarkFullPtr>& loading, const std::string& selectedId);
  void CreateInfocard(const PlacemarkFullPtr& placemark);
  void InitializeInfocard(const PlacemarkFullPtr& placemark, const TexturePtr& picture, bool isPermissionsVisible);
  void CloseInfocard();
  void HighlightLine(void (PlacemarkController::*change)()) const;

  const LogPtr _log = LogManager::GetLogger<Collection>();
  Ref<TemplatesCacheProvider> _templates;
  Ref<PlacemarkApiFacade> _placemarkApiFacade;
  Ref<SceneObject> _dataCollectionMenu, _infoCard;
};

}  // namespace plom
