/*
 * Reads the values that services need from a request and looks up teams, layers and placemarks in
 * the shared site. Input that is not a number and unknown placemarks end in an HttpError, so
 * handlers need no checks of their own for these.
 */
#include "DemoService.h"

#include <httplib.h>

namespace plom {

const std::string& ApiCall::Body() const { return OriginalRequest.body; }
std::string ApiCall::Header(const char* name) const { return OriginalRequest.get_header_value(name); }
std::string ApiCall::QueryParameter(const char* name) const { return OriginalRequest.get_param_value(name); }
std::vector<std::string> ApiCall::QueryParameters(const char* name) const {
  // Counts the values first, because a name can occur several times in a query: ?id=a&id=b gives
  // {a, b}. A missing parameter gives an empty list.
  std::vector<std::string> values(OriginalRequest.get_param_value_count(name));
  for (std::size_t i = 0; i < values.size(); ++i) values[i] = OriginalRequest.get_param_value(name, i);
  return values;
}
double ApiCall::QueryNumber(const char* name) const {
  const auto number = ParseDouble(QueryParameter(name));
  if (!number) throw HttpError{400, std::string("The query needs the number ") + name + "."};
  return *number;
}

std::vector<double> ParseNumbers(const std::string& list) {
  std::vector<double> numbers;
  for (const std::string& text : Split(list, ',')) {
    const auto number = ParseDouble(text);
    // One bad entry rejects the whole list: 1,x,3 gives status 400 and not {1, 3}.
    if (!number) throw HttpError{400, "Expected numbers, not " + list + "."};
    numbers.push_back(*number);
  }
  return numbers;
}

PlacemarkFullDataViewModel WithSymbolImage(const PlacemarkFullDataViewModel& placemark) {
  constexpr int SYMBOL_PIXELS = 64;
  PlacemarkFullDataViewModel placemarkWithImage = placemark;
  // A colour that cannot be parsed, which an odd line can set, gives a white symbol.
  placemarkWithImage.GISSymbol = ToBase64(DrawSymbol(ParseColour(placemark.MainColor).value_or(WHITE), SYMBOL_PIXELS));
  return placemarkWithImage;
}

bool HasAccess(const DemoSite::Identity& identity, const std::string& company, const std::string& team) {
  return std::find(identity.Teams.begin(), identity.Teams.end(), std::pair(company, team)) != identity.Teams.end();
}

const CompanyViewModel& DemoService::FindRequestedTeam(const ApiCall& apiCall) const {
  return *std::find_if(Site.Teams.begin(), Site.Teams.end(), [&](const CompanyViewModel& team) {
    return team.Slug == apiCall.PathArguments[0] && team.TeamSlug == apiCall.PathArguments[1];
  });
}

bool DemoService::HasLayer(const CompanyViewModel& team, const Guid& layer) {
  return std::ranges::any_of(team.Layers, [&](const SceneLayerViewModel& teamLayer) { return teamLayer.Id == layer; });
}

const PlacemarkFullPtr& DemoService::FindPlacemarkById(const std::string& sourceSlug, const std::string& id) const {
  // Searches the records after their odd changes, so a placemark with a changed source is found
  // only under the new slug.
  for (const PlacemarkFullPtr& placemark : Site.Placemarks)
    if (placemark->DataSourceSlug == sourceSlug && placemark->Id == id) return placemark;
  throw HttpError{404, "There is no such placemark."};
}

}  // namespace plom
