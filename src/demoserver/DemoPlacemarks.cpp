// Companies with their teams, and the records that stand in the scene.
#include "DemoService.h"
#include "PlacedGeometry.h"
#include "PlacemarkSearch.h"

namespace plom {
namespace {

bool IsShownAtCalibration(const ObjectTypeDataPtr& data) {
  const auto* point = dynamic_cast<const PointDataViewModel*>(data.get());
  const auto* line = dynamic_cast<const LineDataViewModel*>(data.get());
  return (point && point->DisplayAtCalibration) || (line && line->DisplayAtCalibration);
}

double DistanceToStretch(SitePoint from, SitePoint a, SitePoint b) {
  const double east = b.East - a.East, north = b.North - a.North, square = east * east + north * north;
  const double along =
      square > 0 ? std::clamp(((from.East - a.East) * east + (from.North - a.North) * north) / square, 0.0, 1.0) : 0;
  return std::hypot(from.East - a.East - along * east, from.North - a.North - along * north);
}

class PlacemarksService : public DemoService {
 public:
  explicit PlacemarksService(DemoOrganisation& organisation) : DemoService(organisation) {
    using enum Access;
    Add("GET", "/api/companies", Identity, &PlacemarksService::ListCompanies);
    Add("GET", "/api/companies/{}", Identity, &PlacemarksService::GetCompany);
    Add("POST", "/api/companies/{}/teams/{}/placemarks/inradius", Identity, &PlacemarksService::SearchInRadius);
    Add("POST", "/api/companies/{}/teams/{}/placemarks/inbbox", Identity, &PlacemarksService::SearchInBox);
    Add("GET", "/api/companies/{}/teams/{}/datasources/{}/placemarks/{}", Identity, &PlacemarksService::GetPlacemark);
    Add("GET", "/logos/{}/{}", Session, &PlacemarksService::GetLogo, CONCURRENT);
    Add("GET", "/pictures/{}", Everyone, &PlacemarksService::GetPicture);
  }

 private:
  CompanyViewModel Finished(CompanyViewModel team) const {
    team.LogoUrl = Format("{0}/logos/{1}/{2}?style=round", Url(), team.Slug, "default");
    team.TeamLogoUrl = Format("{0}/logos/{1}/{2}?style=round", Url(), team.Slug, team.TeamSlug);
    return team;
  }

  Answer ListCompanies(const Call& call) {
    std::vector<CompanyViewModel> open;
    for (const CompanyViewModel& team : Site.Teams)
      if (Opens(*call.Identity, team.Slug, team.TeamSlug)) open.push_back(Finished(team));
    return Of(open);
  }

  Answer GetCompany(const Call& call) {
    for (const CompanyViewModel& team : Site.Teams)
      if (team.Slug == call.Parts[0] && team.TeamSlug == call.Query("teamSlug")) {
        if (!Opens(*call.Identity, team.Slug, team.TeamSlug))
          throw Refusal{403, "This identity may not open that team."};
        return Of(Finished(team));
      }
    throw Refusal{404, "There is no such company or team."};
  }

  static constexpr std::size_t NO_LIMIT = std::numeric_limits<std::size_t>::max(), MOST_IN_A_BOX = 1000;

  // Where more lies than an answer holds, some of all kinds are left out, and always the same ones.
  static void ChooseSome(std::vector<FullPlacemarkPtr>& placemarks, std::size_t most) {
    if (placemarks.size() <= most) return;
    std::ranges::sort(placemarks, {}, [](const FullPlacemarkPtr& one) { return std::hash<std::string>()(one->Id); });
    placemarks.resize(most);
  }

  template <class Search, class Near>
  Answer Collect(const Call& call, const Search& search, Near isNear, std::size_t most = NO_LIMIT) {
    const CompanyViewModel& team = TeamOf(call);
    PlacemarksSearchResult result;
    result.ReturnedPlacemarkSize = search.Size;
    std::vector<FullPlacemarkPtr> found;
    for (const FullPlacemarkPtr& placemark : Site.Placemarks) {
      const auto allows = [](const auto& filter, const auto& value) {
        return !filter || std::find(filter->begin(), filter->end(), value) != filter->end();
      };
      if (placemark->CompanySlug != team.Slug || !HasLayer(team, placemark->SceneLayer) ||
          !allows(search.TypeFilter, placemark->ObjectType) || !allows(search.Layers, placemark->SceneLayer))
        continue;
      if (ClosedSources.contains(placemark->DataSourceSlug)) {  // nobody knows what lies there
        result.Status = PlacemarksSearchStatus::PartialSuccess;
        continue;
      }
      if (isNear(*placemark)) found.push_back(placemark);
    }
    ChooseSome(found, most);
    for (const FullPlacemarkPtr& placemark : found) {
      if (search.Size == PlacemarkSize::Full) {
        result.PlacemarkFullDataList.push_back(placemark);
      } else if (search.Size == PlacemarkSize::Base) {
        const auto base = std::make_shared<PlacemarkBaseDataViewModel>();
        static_cast<PlacemarkDataViewModel&>(*base) = *placemark;
        result.PlacemarkBaseDataList.push_back(base);
      } else {
        const auto small = std::make_shared<PlacemarkMinimizedDataViewModel>();
        *small = {placemark->Id,          placemark->Geometry,   placemark->MainColor,
                  placemark->SecondColor, placemark->ObjectType, placemark->Subtype};
        result.PlacemarkMinimizedDataList.push_back(small);
      }
      ++result.Count;
    }
    constexpr int PIXELS = std::is_same_v<Search, PlacemarkSearchInBboxRequest> ? 20 : 40;  // maps are crowded
    if (search.IncludeSymbols)
      for (const SceneLayerViewModel& layer : team.Layers)
        result.Symbols.emplace_back(SourceOf(layer.Id),
                                    ToBase64(SymbolPicture(*ParseColour(layer.LayerColor), PIXELS)));
    return Of(result);
  }

  std::string SourceOf(const Guid& layer) const {
    for (const FullPlacemarkPtr& placemark : Site.Placemarks)
      if (placemark->SceneLayer == layer) return placemark->DataSourceSlug;
    return layer.Text();
  }

  Answer SearchInRadius(const Call& call) {
    const auto search = Read<PlacemarkSearchInRadiusRequest>(call.Body());
    const SitePoint centre = Site.PointOf(search.Latitude, search.Longitude);
    return Collect(call, search, [&](const PlacemarkFullDataViewModel& placemark) {
      const std::vector<PointGeometry> points = PointsOf(placemark.Geometry);
      for (std::size_t i = 0; i < points.size(); ++i) {
        const PointGeometry &from = points[i], &to = points[i + 1 < points.size() ? i + 1 : i];
        const double distance = DistanceToStretch(centre, Site.PointOf(from.Latitude, from.Longitude),
                                                  Site.PointOf(to.Latitude, to.Longitude));
        if (distance <= search.RadiusInMeters) return true;
      }
      return false;
    });
  }

  Answer SearchInBox(const Call& call) {
    const auto search = Read<PlacemarkSearchInBboxRequest>(call.Body());
    const auto isInside = [&](const PlacemarkFullDataViewModel& placemark) {
      if (search.DisplayAtCalibration && *search.DisplayAtCalibration != IsShownAtCalibration(placemark.ObjectTypeData))
        return false;
      const std::vector<PointGeometry> points = PointsOf(placemark.Geometry);
      const auto [south, north] = std::minmax_element(
          points.begin(), points.end(), [](const auto& a, const auto& b) { return a.Latitude < b.Latitude; });
      const auto [west, east] = std::minmax_element(
          points.begin(), points.end(), [](const auto& a, const auto& b) { return a.Longitude < b.Longitude; });
      return !points.empty() && south->Latitude <= search.MaxLatitude && north->Latitude >= search.MinLatitude &&
             west->Longitude <= search.MaxLongitude && east->Longitude >= search.MinLongitude;
    };
    const auto asked = static_cast<std::size_t>(search.Count);
    return Collect(call, search, isInside, search.Count > 0 ? std::min(asked, MOST_IN_A_BOX) : MOST_IN_A_BOX);
  }

  Answer GetPlacemark(const Call& call) {
    PlacemarkFullDataViewModel placemark = WithSymbol(*PlacemarkOf(call.Parts[2], call.Parts[3]));
    placemark.Image = Url() + "/pictures/" + PercentEncode(placemark.Id);
    return Of(placemark);
  }

  Answer GetPicture(const Call& call) {
    for (const FullPlacemarkPtr& placemark : Site.Placemarks)
      if (placemark->Id == call.Parts[0])
        return {200, SymbolPicture(ParseColour(placemark->MainColor).value_or(WHITE), 256), PNG};
    throw Refusal{404, "There is no such picture."};
  }

  Answer GetLogo(const Call& call) {
    const Guid id = GuidOf(call.Parts[0] + call.Parts[1]);
    const auto hue = static_cast<float>(std::hash<Guid>()(id) % 100) / 100;
    const Colour colour{0.3f + 0.5f * hue, 0.35f, 0.8f - 0.5f * hue, 1};
    return {200, SymbolPicture(colour, static_cast<int>(std::clamp(call.Number("width"), 16.0, 1024.0))), PNG};
  }
};

}  // namespace

std::unique_ptr<DemoService> MakePlacemarksService(DemoOrganisation& organisation) {
  return std::make_unique<PlacemarksService>(organisation);
}

}  // namespace plom
