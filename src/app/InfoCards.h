// The card that tells about the selected placemark or part of a model.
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
  bool IsBeingRead() const { return _infoCard && !IsPlacemarkBeingChanged(); }
  bool IsPlacemarkBeingChanged() const;  // moved, its attributes changed, or a change of it under way
  void HideHighlightedPlacemark() { HighlightLine(&PlacemarkController::HideHighlightedPlacemark); }

 private:
  RoutineOf<PlacemarkFullPtr> GetPlacemark(PlacemarkPtr selected) const;
  // A model's part has attributes only; the rest of its record is made here.
  RoutineOf<PlacemarkFullPtr> GetBimElement(PlacemarkPtr selected) const;
  void PlacemarkLoaded(const Task<PlacemarkFullPtr>& loading, const PlacemarkPtr& selected);
  static void Remove(const PlacemarkRef& placemark);
  void CreateInfocard(const PlacemarkFullPtr& placemark);
  void InitializeInfocard(const PlacemarkFullPtr& placemark, const TexturePtr& picture, bool isPermissionsVisible);
  void CloseInfocard();
  void ShowHighlightedPlacemark() { HighlightLine(&PlacemarkController::ShowHighlightedPlacemark); }
  void HighlightLine(void (PlacemarkController::*change)()) const;

  Ref<PlacemarkApiFacade> _placemarkApiFacade;
  std::unique_ptr<BimApiClient> _bimApiClient;
  Ref<SceneObject> _infoCard;
};

}  // namespace plom
