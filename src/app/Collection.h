// New placemarks, and the info card of those that stand.
#pragma once

#include "BimApiClient.h"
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
  bool IsPlacemarkInWork() const;  // moved, or its attributes changed
  void HideHighlightedPlacemark() { HighlightLine(&PlacemarkController::HideHighlightedPlacemark); }
  void ShowHighlightedPlacemark() { HighlightLine(&PlacemarkController::ShowHighlightedPlacemark); }

 private:
  RoutineOf<PlacemarkFullPtr> GetPlacemark(PlacemarkPtr selected) const;
  // A model's part has attributes only; the rest of its record is made here.
  RoutineOf<PlacemarkFullPtr> GetBimElement(PlacemarkPtr selected) const;
  void PlacemarkLoaded(const Task<PlacemarkFullPtr>& loading, const PlacemarkPtr& selected);
  void CreateInfocard(const PlacemarkFullPtr& placemark);
  void InitializeInfocard(const PlacemarkFullPtr& placemark, const TexturePtr& picture, bool isPermissionsVisible);
  void CloseInfocard();
  void HighlightLine(void (PlacemarkController::*change)()) const;

  Ref<TemplatesCacheProvider> _templates;
  Ref<PlacemarkApiFacade> _placemarkApiFacade;
  std::unique_ptr<BimApiClient> _bimApiClient;
  Ref<SceneObject> _dataCollectionMenu, _infoCard;
};

}  // namespace plom
