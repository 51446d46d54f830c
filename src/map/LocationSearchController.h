// The map's search bar. The user types a name or an address and selects one of the places found.
#pragma once

#include "Button.h"
#include "GooglePlacesApiClient.h"
#include "InputField.h"
#include "TypedEvents.h"

namespace plom {

using LocationVariantSelected = Event<const CandidateViewModel&>;

// One row in the list of places found. Its candidate is the place.
class LocationVariant : public Component {
 public:
  LocationVariantSelected LocationVariantSelectedEvent;

  const CandidateViewModel& Candidate() const { return _candidate; }
  void SetCandidate(CandidateViewModel candidate);
  void OnButtonClicked() { LocationVariantSelectedEvent.Invoke(_candidate); }

 private:
  CandidateViewModel _candidate;
};

class LocationSearchController : public Component {
 public:
  static constexpr std::size_t MAX_LOCATION_VARIANTS_COUNT = 3;
  using VariantTemplate = LocationVariant& (*)(SceneObject& parent);

  Ref<plom::InputField> InputField;
  VariantTemplate LocationVariantTemplate = nullptr, LocationVariantFooterTemplate = nullptr;  // footer: the last row
  Ref<SceneObject> FoundPlacesList, VariantBackground;  // the list of places found, and the panel behind it
  Ref<SceneObject> TypingBar, SelectedPlaceBar;         // TypingBar has the input field
  Ref<SceneObject> ClearButton;

  GeoEvent LocationSelected;
  Event<> LocationSearchCanceled;

  LocationSearchController();

  void Show();
  void Hide();
  void SetSearchStateVisible(bool state) { TypingBar->SetActive(state); }

  void SearchInputChanged(const std::string& input);
  void SearchFieldSelected();
  void DeselectSearchField();  // cancels the search if the field is empty, otherwise does nothing
  void ClearButtonClicked() { LocationSearchCanceled.Invoke(); }
  void SearchButtonClicked();
  void ToggleVariantsPopUpBarState(bool enable) { VariantBackground->SetActive(enable); }

  void OnCreated() override;
  void OnEnabled() override;
  void OnEveryFrame() override;

 private:
  Routine SearchPlaces(std::string input);
  void ShowFoundPlaces(const std::vector<CandidateViewModel>& candidates);
  void HideFoundPlaces();
  void RemoveFoundPlaces();
  void SelectLocation(const CandidateViewModel& candidate);

  const GooglePlacesApiClient _googlePlacesApiClient;
  std::vector<Ref<LocationVariant>> _variants;
  RoutineHandle _searchRoutine;
  bool _isSearchOpen = false;
};

}  // namespace plom
