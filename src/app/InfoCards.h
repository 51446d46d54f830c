// Shows the info card of the selected object: a placemark, or an element of a building model.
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
  bool IsCardOpenForReading() const { return _infoCard && !IsPlacemarkBeingChanged(); }
  // True while the user moves the placemark or edits its attributes, and while a change is being sent.
  bool IsPlacemarkBeingChanged() const;
  void HideHighlightedPlacemark() { CallMethodOfSelectedLine(&PlacemarkController::HideHighlightedPlacemark); }

 private:
  RoutineOf<PlacemarkFullPtr> GetPlacemark(PlacemarkPtr selectedRecord) const;
  // Yields the record of a building model's element: its attributes from the server, the rest from selectedRecord.
  RoutineOf<PlacemarkFullPtr> GetBimElement(PlacemarkPtr selectedRecord) const;
  void PlacemarkLoaded(const Task<PlacemarkFullPtr>& recordTask, const PlacemarkPtr& selectedRecord);
  static void RemoveDeletedPlacemark(const PlacemarkRef& placemark);
  void CreateInfocard(const PlacemarkFullPtr& placemark);
  // isPermissionsVisible: true if the card may offer "Edit" and "Delete".
  void InitializeInfocard(const PlacemarkFullPtr& placemark, const TexturePtr& picture, bool isPermissionsVisible);
  void CloseInfocard();
  void ShowHighlightedPlacemark() { CallMethodOfSelectedLine(&PlacemarkController::ShowHighlightedPlacemark); }
  // Calls the method of the selected placemark if this is a line, such as a pipe.
  void CallMethodOfSelectedLine(void (PlacemarkController::*method)()) const;

  Ref<PlacemarkApiFacade> _placemarkApiFacade;
  std::unique_ptr<BimApiClient> _bimApiClient;
  Ref<SceneObject> _infoCard;
};

}  // namespace plom
