/*
 * Runs the place search behind the search bar, from typed text to a chosen location. A change of
 * the text stops the running search and starts a routine, which asks the places service, retries
 * after passing failures and fills the list with rows. Tapping a row reports its coordinates and
 * swaps the typing bar for the bar with the selected place. _variants holds the current rows; it
 * decides whether the list has anything to show and whether touches outside matter.
 */
#include "LocationSearchController.h"

#include "AppSettings.h"
#include "EngineLog.h"
#include "ExecutionContext.h"
#include "Refusal.h"
#include "RetryPause.h"
#include "Task.h"
#include "TouchHandling.h"

namespace plom {

void LocationVariant::SetCandidate(CandidateViewModel candidate) {
  _candidate = std::move(candidate);
  Object().GetInChildren<TextGraphic>(true)->SetText(_candidate.GetReadableIdentificator());
}

LocationSearchController::LocationSearchController()
    : _googlePlacesApiClient(AppSettings::Instance().GoogleApiKey, SessionProperties()) {}

void LocationSearchController::OnCreated() {
  InputField->ValueChanged.AddListener(this, [this](const std::string& text) {
    ClearButton->SetActive(!text.empty());
    SearchInputChanged(text);
  });
  InputField->Focused.AddListener(this, &LocationSearchController::SearchFieldSelected);
  InputField->EditEnded.AddListener(this, [this](const std::string&) { DeselectSearchField(); });
}

// Searches again if no places are listed when the search bar reappears, because a card or menu that hides the bar stops
// the search.
void LocationSearchController::OnEnabled() {
  // After a selection the list is empty too, but then TypingBar is hidden, so the chosen name is
  // not searched again.
  if (_isSearchOpen && _variants.empty() && TypingBar->IsActiveSelf()) SearchInputChanged(InputField->Text());
}

void LocationSearchController::Show() {
  Object().SetActive(true);
  // Set after the object is activated, so that OnEnabled() does not search for the old text when
  // the bar is reopened after Hide().
  _isSearchOpen = true;
  SelectedPlaceBar->SetActive(false);
  TypingBar->SetActive(true);
  InputField->Unfocus();
  InputField->SetText("");
  ClearButton->SetActive(false);
  InputField->Focus();  // opens the keyboard
}

void LocationSearchController::Hide() {
  // Cleared first, so that the end of editing caused by Unfocus() is not reported as a cancelled
  // search when the field is empty.
  _isSearchOpen = false;
  RemoveFoundPlaces();
  InputField->Unfocus();
  Object().SetActive(false);
}

// Stops the previous search, and starts a new one unless the field is empty.
void LocationSearchController::SearchInputChanged(const std::string& input) {
  // Without this, a late answer for the earlier text could fill the list after the text has
  // changed.
  _searchRoutine.Stop();
  RemoveFoundPlaces();
  if (!input.empty()) _searchRoutine = StartRoutine(SearchPlaces(input));
}

// The text is taken by value because the routine goes on after the caller's string may be gone.
Routine LocationSearchController::SearchPlaces(std::string input) {
  constexpr auto REQUESTED_PLACE_FIELDS =
      BasicOutputFields::FormattedAddress | BasicOutputFields::Geometry | BasicOutputFields::Name;
  RetryPause retryPause(RetryPause::SEARCH_PAUSE_SECONDS);
  while (true) {
    const auto searchTask =
        AsTask(_googlePlacesApiClient.FindPlace(input, InputType::TextQuery, REQUESTED_PLACE_FIELDS));
    co_yield searchTask.Run();
    if (!searchTask.IsFaulted()) {
      using enum PlacesStatusCodeViewModel;
      const PlaceViewModel response = searchTask.Result();
      if (response.Status == OK) ShowFoundPlaces(response.Candidates);
      if (response.Status == OK || response.Status == ZERO_RESULTS) co_return;
      WriteLog(LogKind::Warning, Format("Place search status - '{0}': {1}", response.Status, response.ErrorMessage));
      // Of the failures reported by the service, UNKNOWN_ERROR alone is worth another try; the
      // same request would meet the other ones again.
      if (response.Status != UNKNOWN_ERROR) co_return;
    } else {
      WriteException(searchTask.Exception());
      // A refused request ends the search, while other exceptions, such as a lost connection, lead
      // to a retry.
      if (IsRequestRefused(searchTask.Exception())) co_return;
    }
    co_yield retryPause.Wait();  // retries after the pause, so a search without a network succeeds later
  }
}

void LocationSearchController::ShowFoundPlaces(const std::vector<CandidateViewModel>& candidates) {
  if (candidates.empty()) return;
  FoundPlacesList->SetActive(true);  // a touch outside the search bar may have hidden the list
  ToggleVariantsPopUpBarState(true);
  // With five candidates, three rows appear and the third uses the footer template. A single
  // candidate gets the footer row at once.
  const std::size_t rowCount = std::min(candidates.size(), MAX_LOCATION_VARIANTS_COUNT);
  for (std::size_t i = 0; i < rowCount; ++i) {
    const bool isLastRow = i + 1 == rowCount;
    LocationVariant& placeRow = (isLastRow ? LocationVariantFooterTemplate : LocationVariantTemplate)(*FoundPlacesList);
    placeRow.SetCandidate(candidates[i]);
    placeRow.LocationVariantSelectedEvent.AddListener(this, &LocationSearchController::SelectLocation);
    _variants.emplace_back(&placeRow);
  }
}

void LocationSearchController::RemoveFoundPlaces() {
  // A row may already have been destroyed elsewhere, which leaves its reference empty.
  for (const Ref<LocationVariant>& placeRow : _variants)
    if (placeRow) Destroy(Ref<SceneObject>(&placeRow->Object()));
  _variants.clear();
  ToggleVariantsPopUpBarState(false);
}

void LocationSearchController::SearchFieldSelected() {
  FoundPlacesList->SetActive(true);
  // The rows survive HideFoundPlaces(), so focusing the field again brings them back without a new
  // search.
  ToggleVariantsPopUpBarState(!_variants.empty());
}

void LocationSearchController::DeselectSearchField() {
  // Hide() clears the flag before it ends the editing, so closing the bar in code does not raise
  // this event.
  if (_isSearchOpen && InputField->Text().empty()) LocationSearchCanceled.Invoke();
}

// Hides the places found when the user touches the screen outside the search bar, but not when the keyboard closes.
void LocationSearchController::OnEveryFrame() {
  if (_variants.empty()) return;
  const auto touches = PressedPointers();
  const bool isTouchOutsideSearchBar = std::ranges::any_of(touches, [this](const PointerEvent& touch) {
    // A touch that hits nothing counts as outside as well. Touches on the rows count as inside as
    // long as the list is a descendant of this object.
    return !touch.Hit.HitObject || !touch.Hit.HitObject->IsChildOf(Object());
  });
  if (isTouchOutsideSearchBar) HideFoundPlaces();
}

void LocationSearchController::HideFoundPlaces() {
  FoundPlacesList->SetActive(false);
  ToggleVariantsPopUpBarState(false);
}

void LocationSearchController::SearchButtonClicked() {
  // The text stays in the field, so the user can go on from the name of the selected place.
  SelectedPlaceBar->SetActive(false);
  TypingBar->SetActive(true);
}

void LocationSearchController::SelectLocation(const CandidateViewModel& candidate) {
  const CandidateViewModel selectedPlace = candidate;  // a copy: RemoveFoundPlaces destroys the row with the original
  InputField->SetTextSilently(selectedPlace.GetReadableIdentificator());  // does not start a search
  RemoveFoundPlaces();
  LocationSelected.Invoke({selectedPlace.Geometry.Location.Latitude, selectedPlace.Geometry.Location.Longitude});
  TypingBar->SetActive(false);
  SelectedPlaceBar->SetActive(true);
  SelectedPlaceBar->GetInChildren<TextGraphic>(true)->SetText(selectedPlace.GetReadableIdentificator());
}

}  // namespace plom
