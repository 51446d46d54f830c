// Returns companies with their teams and logos, and finds placemarks.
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

double DistanceToSegment(SitePoint point, SitePoint a, SitePoint b) {
  const double east = b.East - a.East, north = b.North - a.North, lengthSquared = east * east + north * north;
  const double ratioAlongSegment =
      lengthSquared > 0
          ? std::clamp(((point.East - a.East) * east + (point.North - a.North) * north) / lengthSquared, 0.0, 1.0)
          : 0;
  return std::hypot(point.East - a.East - ratioAlongSegment * east, point.North - a.North - ratioAlongSegment * north);
}

class PlacemarksService : public DemoService {
 public:
  explicit PlacemarksService(DemoOrganisation& organisation) : DemoService(organisation) {
    using enum Access;
    AddRoute("GET", "/api/companies", Identity, &PlacemarksService::ListCompanies);
    AddRoute("GET", "/api/companies/{}", Identity, &PlacemarksService::GetCompany);
    AddRoute("POST", "/api/companies/{}/teams/{}/placemarks/inradius", Identity, &PlacemarksService::SearchInRadius);
    AddRoute("POST", "/api/companies/{}/teams/{}/placemarks/inbbox", Identity, &PlacemarksService::SearchInBox);
    AddRoute("GET", "/api/companies/{}/teams/{}/datasources/{}/placemarks/{}", Identity,
             &PlacemarksService::GetPlacemark);
    AddRoute("GET", "/logos/{}/{}", Session, &PlacemarksService::GetLogo, CONCURRENT);
    AddRoute("GET", "/pictures/{}", Everyone, &PlacemarksService::GetPicture);
  }

 private:
  CompanyViewModel WithLogos(CompanyViewModel team) const {
    team.LogoUrl = Format("{0}/logos/{1}/{2}?style=round", Url(), team.Slug, "default");
    team.TeamLogoUrl = Format("{0}/logos/{1}/{2}?style=round", Url(), team.Slug, team.TeamSlug);
    return team;
  }

  ServiceResponse ListCompanies(const Call& call) {
    std::vector<CompanyViewModel> accessibleTeams;
    for (const CompanyViewModel& team : Site.Teams)
      if (HasAccess(*call.Identity, team.Slug, team.TeamSlug)) accessibleTeams.push_back(WithLogos(team));
    return JsonResponse(accessibleTeams);
  }

  ServiceResponse GetCompany(const Call& call) {
    for (const CompanyViewModel& team : Site.Teams)
      if (team.Slug == call.Arguments[0] && team.TeamSlug == call.Parameter("teamSlug")) {
        if (!HasAccess(*call.Identity, team.Slug, team.TeamSlug))
          throw HttpError{403, "This identity may not open that team."};
        return JsonResponse(WithLogos(team));
      }
    throw HttpError{404, "There is no such company or team."};
  }

  static constexpr std::size_t NO_LIMIT = std::numeric_limits<std::size_t>::max(), MAX_PLACEMARKS_IN_BOX = 1000;

  // Keeps at most maxCount placemarks: those with the smallest hashes of their ids. This always selects the same
  // mixture of all types.
  static void LimitPlacemarkCount(std::vector<PlacemarkFullPtr>& placemarks, std::size_t maxCount) {
    if (placemarks.size() <= maxCount) return;
    std::ranges::sort(placemarks, {}, [](const PlacemarkFullPtr& one) { return std::hash<std::string>()(one->Id); });
    placemarks.resize(maxCount);
  }

  template <class Search, class IsInArea>
  ServiceResponse FindPlacemarks(const Call& call, const Search& search, IsInArea isInArea,
                                 std::size_t maxCount = NO_LIMIT) {
    const CompanyViewModel& team = TeamOf(call);
    PlacemarksSearchResult result;
    result.ReturnedPlacemarkSize = search.Size;
    std::vector<PlacemarkFullPtr> foundPlacemarks;
    for (const PlacemarkFullPtr& placemark : Site.Placemarks) {
      const auto matchesFilter = [](const auto& filter, const auto& value) {
        return !filter || std::find(filter->begin(), filter->end(), value) != filter->end();
      };
      if (placemark->CompanySlug != team.Slug || !HasLayer(team, placemark->SceneLayer) ||
          !matchesFilter(search.TypeFilter, placemark->ObjectType) ||
          !matchesFilter(search.Layers, placemark->SceneLayer))
        continue;
      // Leaves out the records of unavailable data sources, and reports a partial success.
      if (DisabledDataSources.contains(placemark->DataSourceSlug)) {
        result.Status = PlacemarksSearchStatus::PartialSuccess;
        continue;
      }
      if (isInArea(*placemark)) foundPlacemarks.push_back(placemark);
    }
    LimitPlacemarkCount(foundPlacemarks, maxCount);
    for (const PlacemarkFullPtr& placemark : foundPlacemarks) {
      if (search.Size == PlacemarkSize::Full) {
        result.PlacemarkFullDataList.push_back(placemark);
      } else if (search.Size == PlacemarkSize::Base) {
        const auto baseRecord = std::make_shared<PlacemarkBaseDataViewModel>();
        static_cast<PlacemarkDataViewModel&>(*baseRecord) = *placemark;
        result.PlacemarkBaseDataList.push_back(baseRecord);
      } else {
        const auto minimizedRecord = std::make_shared<PlacemarkMinimizedDataViewModel>();
        *minimizedRecord = {placemark->Id,          placemark->Geometry,   placemark->MainColor,
                            placemark->SecondColor, placemark->ObjectType, placemark->Subtype};
        result.PlacemarkMinimizedDataList.push_back(minimizedRecord);
      }
      ++result.Count;
    }
    constexpr int SYMBOL_PIXELS =
        std::is_same_v<Search, PlacemarkSearchInBboxRequest> ? 20 : 40;  // smaller on maps, which show many symbols
    if (search.IncludeSymbols)
      for (const SceneLayerViewModel& layer : team.Layers)
        result.Symbols.emplace_back(SourceSlugOf(layer.Id),
                                    ToBase64(SymbolPicture(*ParseColour(layer.LayerColor), SYMBOL_PIXELS)));
    return JsonResponse(result);
  }

  std::string SourceSlugOf(const Guid& layer) const {
    for (const PlacemarkFullPtr& placemark : Site.Placemarks)
      if (placemark->SceneLayer == layer) return placemark->DataSourceSlug;
    return layer.Text();
  }

  ServiceResponse SearchInRadius(const Call& call) {
    const auto search = ParseBody<PlacemarkSearchInRadiusRequest>(call.Body());
    const SitePoint searchCentre = Site.PointOf(search.Latitude, search.Longitude);
    return FindPlacemarks(call, search, [&](const PlacemarkFullDataViewModel& placemark) {
      const std::vector<PointGeometry> points = PointsOf(placemark.Geometry);
      for (std::size_t i = 0; i < points.size(); ++i) {
        const PointGeometry &from = points[i], &to = points[i + 1 < points.size() ? i + 1 : i];
        const double distance = DistanceToSegment(searchCentre, Site.PointOf(from.Latitude, from.Longitude),
                                                  Site.PointOf(to.Latitude, to.Longitude));
        if (distance <= search.RadiusInMeters) return true;
      }
      return false;
    });
  }

  ServiceResponse SearchInBox(const Call& call) {
    const auto search = ParseBody<PlacemarkSearchInBboxRequest>(call.Body());
    const auto isInBox = [&](const PlacemarkFullDataViewModel& placemark) {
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
    const auto requestedCount = static_cast<std::size_t>(search.Count);
    return FindPlacemarks(call, search, isInBox,
                          search.Count > 0 ? std::min(requestedCount, MAX_PLACEMARKS_IN_BOX) : MAX_PLACEMARKS_IN_BOX);
  }

  ServiceResponse GetPlacemark(const Call& call) {
    PlacemarkFullDataViewModel placemark = WithSymbolImage(*PlacemarkOf(call.Arguments[2], call.Arguments[3]));
    placemark.Image = Url() + "/pictures/" + PercentEncode(placemark.Id);
    return JsonResponse(placemark);
  }

  ServiceResponse GetPicture(const Call& call) {
    for (const PlacemarkFullPtr& placemark : Site.Placemarks)
      if (placemark->Id == call.Arguments[0])
        return {200, SymbolPicture(ParseColour(placemark->MainColor).value_or(WHITE), 256), PNG_TYPE};
    throw HttpError{404, "There is no such picture."};
  }

  ServiceResponse GetLogo(const Call& call) {
    const Guid id = GuidOf(call.Arguments[0] + call.Arguments[1]);
    const auto hue = static_cast<float>(std::hash<Guid>()(id) % 100) / 100;
    const Colour colour{0.3f + 0.5f * hue, 0.35f, 0.8f - 0.5f * hue, 1};
    return {200, SymbolPicture(colour, static_cast<int>(std::clamp(call.NumberParameter("width"), 16.0, 1024.0))),
            PNG_TYPE};
  }
};

}  // namespace

std::unique_ptr<DemoService> MakePlacemarksService(DemoOrganisation& organisation) {
  return std::make_unique<PlacemarksService>(organisation);
}

}  // namespace plom
