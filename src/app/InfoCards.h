// Shows the info card of the selected placemark or model element.
#pragma once

#include "BimApiClient.h"
#include "MainScenePart.h"
#include "PlacemarkApiFacade.h"
#include "PlacemarkRef.h"
#include "Task.h"

namespace plom {

class InfoCards : public MainScenePart {
 public:
  void OnCreated() override;

  void ShowInfoCard();
  void DestroyInfocard();
  bool IsOpenForReading() const { return _infoCard && !IsPlacemarkBeingChanged(); }
  // True while the user moves the placemark or edits its attributes, and while a change is being sent.
  bool IsPlacemarkBeingChanged() const;
  void HideHighlightedPlacemark() { ChangeHighlight(&PlacemarkController::HideHighlightedPlacemark); }

 private:
  RoutineOf<PlacemarkFullPtr> GetPlacemark(PlacemarkPtr selected) const;
  // The server only has the attributes of a model element. The rest of the record is created here.
  RoutineOf<PlacemarkFullPtr> GetBimElement(PlacemarkPtr selected) const;
  void PlacemarkLoaded(const Task<PlacemarkFullPtr>& loading, const PlacemarkPtr& selected);
  static void RemoveDeletedPlacemark(const PlacemarkRef& placemark);
  void CreateInfocard(const PlacemarkFullPtr& placemark);
  void InitializeInfocard(const PlacemarkFullPtr& placemark, const TexturePtr& picture, bool isPermissionsVisible);
  void CloseInfocard();
  void ShowHighlightedPlacemark() { ChangeHighlight(&PlacemarkController::ShowHighlightedPlacemark); }
  void ChangeHighlight(void (PlacemarkController::*change)()) const;

  Ref<PlacemarkApiFacade> _placemarkApiFacade;
  std::unique_ptr<BimApiClient> _bimApiClient;
  Ref<SceneObject> _infoCard;
};

}  // namespace plom
