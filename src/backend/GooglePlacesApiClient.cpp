/*
 * Looks up a place by text or phone number and reads the JSON answer into a PlaceViewModel. The
 * key is a parameter of the client and fills {key} in the template, so the requests themselves
 * switch the session's authorisation off.
 */
#include "GooglePlacesApiClient.h"

#include "AppSettings.h"
#include "ThrowIfEmpty.h"

namespace plom {
namespace {

constexpr const char* FIND_PLACE_URL =
    "/maps/api/place/findplacefromtext/{output}?input={input}&inputtype={inputtype}&fields={fields}&key={key}";

// Names of the BasicOutputFields in requests, the lowest flag first.
constexpr std::array FIELD_NAMES{
    "formatted_address", "geometry",  "icon",  "id",   "name", "permanently_closed", "photos",
    "place_id",          "plus_code", "scope", "types"};

// Bit i of the flags selects FIELD_NAMES[i], so the array and the enum must keep the same order.
// For example, FormattedAddress | Name is 1 + 16 = 17, which sets bits 0 and 4 and gives
// "formatted_address,name".
std::string FieldNamesOf(BasicOutputFields fields) {
  std::vector<std::string> fieldNames;
  for (std::size_t i = 0; i < FIELD_NAMES.size(); ++i)
    if (static_cast<int>(fields) & 1 << i) fieldNames.push_back(FIELD_NAMES[i]);
  return Join(fieldNames, ",");
}

}  // namespace

GooglePlacesApiClient::GooglePlacesApiClient(std::string googleApiKey, SessionPtr executionContext)
    : _client(AppSettings::Instance().PlacesServerUrl, std::move(executionContext), {{"key", googleApiKey}}) {
  // The key can still be checked here because the client was given a copy of it, not the moved
  // string.
  ThrowIfEmpty(googleApiKey, "googleApiKey");
}

RoutineOf<PlaceViewModel> GooglePlacesApiClient::FindPlace(const std::string& input, InputType inputType,
                                                           std::optional<BasicOutputFields> outputFields) const {
  // The input type is sent in lower case: TextQuery becomes textquery.
  return _client.Read<PlaceViewModel>({.UrlTemplate = FIND_PLACE_URL,
                                       .Parameters = {{"output", "json"},
                                                      {"input", input},
                                                      {"inputtype", ToLowerInvariant(ToText(inputType))},
                                                      {"fields", outputFields ? FieldNamesOf(*outputFields) : ""}},
                                       .IsAuthorized = false});
}

}  // namespace plom
