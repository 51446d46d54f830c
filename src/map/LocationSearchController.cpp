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

// Restarts a search that was stopped before it had results, because a card or menu over the map had hidden this bar.
void LocationSearchController::OnEnabled() {
  if (_isSearchShown && _variants.empty() && SearchState->IsActiveSelf()) SearchInputChanged(InputField->Text());
}

void LocationSearchController::Show() {
  Object().SetActive(true);
  _isSearchShown = true;
  RepresentationState->SetActive(false);
  SearchState->SetActive(true);
  InputField->Unfocus();
  InputField->SetText("");
  ClearButton->SetActive(false);
  InputField->Focus();  // opens the keyboard
}

void LocationSearchController::Hide() {
  _isSearchShown = false;
  ClearVariants();
  InputField->Unfocus();
  Object().SetActive(false);
}

// Stops the previous search, and starts a new one unless the field is empty.
void LocationSearchController::SearchInputChanged(const std::string& input) {
  _searchRoutine.Stop();
  ClearVariants();
  if (!input.empty()) _searchRoutine = StartRoutine(Search(input));
}

Routine LocationSearchController::Search(std::string input) {
  constexpr auto FIELDS = BasicOutputFields::FormattedAddress | BasicOutputFields::Geometry | BasicOutputFields::Name;
  RetryPause pause(RetryPause::SEARCH_SECONDS);
  while (true) {
    const auto search = AsTask(_googlePlacesApiClient.FindPlace(input, InputType::TextQuery, FIELDS));
    co_yield search.Run();
    if (!search.IsFaulted()) {
      using enum PlacesStatusCodeViewModel;
      const PlaceViewModel result = search.Result();
      if (result.Status == OK) ShowVariants(result.Candidates);
      if (result.Status == OK || result.Status == ZERO_RESULTS) co_return;
      WriteLog(LogKind::Warning, Format("Place search status - '{0}': {1}", result.Status, result.ErrorMessage));
      if (result.Status != UNKNOWN_ERROR) co_return;
    } else {
      WriteException(search.Exception());
      if (IsRefused(search.Exception())) co_return;
    }
    co_yield pause.Wait();  // retries after the pause, so a search without a network succeeds later
  }
}

void LocationSearchController::ShowVariants(const std::vector<CandidateViewModel>& candidates) {
  if (candidates.empty()) return;
  VariantsContainer->SetActive(true);  // a touch outside the search bar may have hidden the list
  ToggleVariantsPopUpBarState(true);
  const std::size_t count = std::min(candidates.size(), MAX_LOCATION_VARIANTS_COUNT);
  for (std::size_t i = 0; i < count; ++i) {
    const bool isLast = i + 1 == count;
    LocationVariant& variant = (isLast ? LocationVariantFooterTemplate : LocationVariantTemplate)(*VariantsContainer);
    variant.SetCandidate(candidates[i]);
    variant.LocationVariantSelectedEvent.AddListener(this, &LocationSearchController::SelectLocation);
    _variants.emplace_back(&variant);
  }
}

void LocationSearchController::ClearVariants() {
  for (const Ref<LocationVariant>& variant : _variants)
    if (variant) Destroy(Ref<SceneObject>(&variant->Object()));
  _variants.clear();
  ToggleVariantsPopUpBarState(false);
}

void LocationSearchController::SearchFieldSelected() {
  VariantsContainer->SetActive(true);
  ToggleVariantsPopUpBarState(!_variants.empty());
}

void LocationSearchController::DeselectSearchField() {
  if (_isSearchShown && InputField->Text().empty()) LocationSearchCanceled.Invoke();
}

// The list stays open when the keyboard closes. A touch outside the search bar hides it.
void LocationSearchController::OnEveryFrame() {
  if (_variants.empty()) return;
  const auto touches = PressedPointers();
  const bool isTouchOutside = std::ranges::any_of(touches, [this](const PointerEvent& touch) {
    return !touch.Hit.Target || !touch.Hit.Target->IsChildOf(Object());
  });
  if (isTouchOutside) HideVariants();
}

void LocationSearchController::HideVariants() {
  VariantsContainer->SetActive(false);
  ToggleVariantsPopUpBarState(false);
}

void LocationSearchController::SearchButtonClicked() {
  RepresentationState->SetActive(false);
  SearchState->SetActive(true);
}

void LocationSearchController::SelectLocation(const CandidateViewModel& candidate) {
  const CandidateViewModel selectedPlace = candidate;  // a copy: ClearVariants destroys the row with the original
  InputField->SetTextSilently(selectedPlace.GetReadableIdentificator());  // does not start a search
  ClearVariants();
  LocationSelected.Invoke({selectedPlace.Geometry.Location.Latitude, selectedPlace.Geometry.Location.Longitude});
  SearchState->SetActive(false);
  RepresentationState->SetActive(true);
  RepresentationState->GetInChildren<TextGraphic>(true)->SetText(selectedPlace.GetReadableIdentificator());
}

}  // namespace plom
