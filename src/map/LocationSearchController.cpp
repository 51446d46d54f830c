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

// A card or a menu has lain over the map, and ended the search.
void LocationSearchController::OnEnabled() {
  if (_isShown && _variants.empty() && SearchState->IsActiveSelf()) SearchInputChanged(InputField->Text());
}

void LocationSearchController::Show() {
  Object().SetActive(true);
  _isShown = true;
  RepresentationState->SetActive(false);
  SearchState->SetActive(true);
  InputField->Unfocus();
  InputField->SetText("");
  ClearButton->SetActive(false);
  InputField->Focus();  // the keyboard opens
}

void LocationSearchController::Hide() {
  _isShown = false;
  ClearVariants();
  InputField->Unfocus();
  Object().SetActive(false);
}

// Whatever was searched before, the newest text counts.
void LocationSearchController::SearchInputChanged(const std::string& input) {
  _searching.Stop();
  ClearVariants();
  if (!input.empty()) _searching = StartRoutine(Search(input));
}

Routine LocationSearchController::Search(std::string input) {
  constexpr auto FIELDS = BasicOutputFields::FormattedAddress | BasicOutputFields::Geometry | BasicOutputFields::Name;
  RetryPause pause(RetryPause::SEARCH_SECONDS);
  while (true) {
    const auto searching = AsTask(_googlePlacesApiClient.FindPlace(input, InputType::TextQuery, FIELDS));
    co_yield searching.Run();
    if (!searching.IsFaulted()) {
      using enum PlacesStatusCodeViewModel;
      const PlaceViewModel found = searching.Result();
      if (found.Status == OK) ShowVariants(found.Candidates);
      if (found.Status == OK || found.Status == ZERO_RESULTS) co_return;
      WriteLog(LogKind::Warning, Format("Place search status - '{0}': {1}", found.Status, found.ErrorMessage));
      if (found.Status != UNKNOWN_ERROR) co_return;
    } else {
      WriteException(searching.Exception());
      if (IsRefused(searching.Exception())) co_return;
    }
    co_yield pause.Wait();  // what was typed in a dead spot is found behind it
  }
}

void LocationSearchController::ShowVariants(const std::vector<CandidateViewModel>& candidates) {
  if (candidates.empty()) return;
  VariantsContainer->SetActive(true);  // the keyboard may be closed already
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
  if (_isShown && InputField->Text().empty()) LocationSearchCanceled.Invoke();
}

// What was found stays without the keyboard, until a finger goes elsewhere.
void LocationSearchController::OnEveryFrame() {
  if (_variants.empty()) return;
  const auto fingers = PressedPointers();
  const bool isElsewhere = std::ranges::any_of(fingers, [this](const PointerEvent& finger) {
    return !finger.Hit.Target || !finger.Hit.Target->IsChildOf(Object());
  });
  if (isElsewhere) HideVariants();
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
  const CandidateViewModel chosen = candidate;                     // its row goes
  InputField->SetTextSilently(chosen.GetReadableIdentificator());  // which is no new search
  ClearVariants();
  LocationSelected.Invoke({chosen.Geometry.Location.Latitude, chosen.Geometry.Location.Longitude});
  SearchState->SetActive(false);
  RepresentationState->SetActive(true);
  RepresentationState->GetInChildren<TextGraphic>(true)->SetText(chosen.GetReadableIdentificator());
}

}  // namespace plom
