// Returns companies with their teams and logos, and finds placemarks.
#include "DemoService.h"
#include "PlacedGeometry.h"
#include "PlacemarkSearch.h"

namespace plom {
namespace {

// The casts yield null for other types of data and for missing data, so such placemarks count as
// not shown.
bool IsShownAtCalibration(const ObjectTypeDataPtr& data) {
  const auto* pointData = dynamic_cast<const PointDataViewModel*>(data.get());
  const auto* lineData = dynamic_cast<const LineDataViewModel*>(data.get());
  return (pointData && pointData->DisplayAtCalibration) || (lineData && lineData->DisplayAtCalibration);
}

// Projects the point onto the segment and limits the projection to its ends. With a segment from
// (0, 0) to (10, 0), the point (5, 3) has the ratio 0.5 and the distance 3. The point (14, 3) has
// the ratio 1.4, limited to 1, so the distance to the end is 5. If a equals b, the ratio is 0,
// which avoids a division by zero and gives the distance to a.
double DistanceToSegment(SitePoint point, SitePoint a, SitePoint b) {
  const double segmentEast = b.East - a.East, segmentNorth = b.North - a.North,
               lengthSquared = segmentEast * segmentEast + segmentNorth * segmentNorth;
  const double ratioAlongSegment =
      lengthSquared > 0
          ? std::clamp(((point.East - a.East) * segmentEast + (point.North - a.North) * segmentNorth) / lengthSquared,
                       0.0, 1.0)
          : 0;
  return std::hypot(point.East - a.East - ratioAlongSegment * segmentEast,
                    point.North - a.North - ratioAlongSegment * segmentNorth);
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
    // Concurrent, because a logo depends only on the path and the width and needs none of the data
    // that the server's lock protects.
    AddRoute("GET", "/logos/{}/{}", Session, &PlacemarksService::GetTeamLogo, CONCURRENT_ROUTE);
    AddRoute("GET", "/pictures/{}", Everyone, &PlacemarksService::GetPlacemarkPicture);
  }

 private:
  // Takes the team by value, so that the URLs go into a copy and the site's own record stays as it
  // is.
  CompanyViewModel WithLogoUrls(CompanyViewModel team) const {
    team.LogoUrl = Format("{0}/logos/{1}/{2}?style=round", ServerUrl(), team.Slug, "default");
    team.TeamLogoUrl = Format("{0}/logos/{1}/{2}?style=round", ServerUrl(), team.Slug, team.TeamSlug);
    return team;
  }

  ServiceResponse ListCompanies(const ApiCall& apiCall) {
    std::vector<CompanyViewModel> accessibleTeams;
    for (const CompanyViewModel& team : Site.Teams)
      if (HasAccess(*apiCall.Identity, team.Slug, team.TeamSlug)) accessibleTeams.push_back(WithLogoUrls(team));
    return JsonResponse(accessibleTeams);
  }

  // The route has no teams segment, so the server's CheckAccess does not compare the team with the
  // identity's rights. This method must do it: an existing team without access gives 403, an
  // unknown one 404.
  ServiceResponse GetCompany(const ApiCall& apiCall) {
    for (const CompanyViewModel& team : Site.Teams)
      if (team.Slug == apiCall.PathArguments[0] && team.TeamSlug == apiCall.QueryParameter("teamSlug")) {
        if (!HasAccess(*apiCall.Identity, team.Slug, team.TeamSlug))
          throw HttpError{403, "This identity may not open that team."};
        return JsonResponse(WithLogoUrls(team));
      }
    throw HttpError{404, "There is no such company or team."};
  }

  static constexpr std::size_t NO_PLACEMARK_LIMIT = std::numeric_limits<std::size_t>::max(),
                               MAX_PLACEMARKS_IN_BOX = 1000;

  // Keeps at most maxCount placemarks: those with the smallest hashes of their ids. This always selects the same
  // mixture of all types.
  static void LimitPlacemarkCount(std::vector<PlacemarkFullPtr>& placemarks, std::size_t maxCount) {
    if (placemarks.size() <= maxCount) return;
    // Sorting by hash mixes the types, whereas cutting off the site's own order could drop whole
    // types that come last. Lists within the limit return above and keep the site's order.
    std::ranges::sort(placemarks, {}, [](const PlacemarkFullPtr& one) { return std::hash<std::string>()(one->Id); });
    placemarks.resize(maxCount);
  }

  template <class Search, class IsInArea>
  ServiceResponse FindPlacemarks(const ApiCall& apiCall, const Search& searchRequest, IsInArea isInArea,
                                 std::size_t maxCount = NO_PLACEMARK_LIMIT) {
    // Both searches share this method. They differ in isInArea, in the limit and in the type of
    // the request, which must offer Size, TypeFilter, Layers and IncludeSymbols. The area is
    // tested last, after the simple comparisons, because it needs the whole geometry.
    const CompanyViewModel& team = FindRequestedTeam(apiCall);
    PlacemarksSearchResult searchResult;
    searchResult.ReturnedPlacemarkSize = searchRequest.Size;
    std::vector<PlacemarkFullPtr> foundPlacemarks;
    for (const PlacemarkFullPtr& placemark : Site.Placemarks) {
      // A filter that is absent lets everything pass, but a filter that is present and empty lets
      // nothing pass.
      const auto matchesFilter = [](const auto& filter, const auto& value) {
        return !filter || std::find(filter->begin(), filter->end(), value) != filter->end();
      };
      if (placemark->CompanySlug != team.Slug || !HasLayer(team, placemark->SceneLayer) ||
          !matchesFilter(searchRequest.TypeFilter, placemark->ObjectType) ||
          !matchesFilter(searchRequest.Layers, placemark->SceneLayer))
        continue;
      // Leaves out the records of unavailable data sources, and reports a partial success.
      if (DisabledDataSources.contains(placemark->DataSourceSlug)) {
        // This is set before the area is tested, so one matching record of a disabled source is
        // enough for a partial success, even if it lies outside the area.
        searchResult.Status = PlacemarksSearchStatus::PartialSuccess;
        continue;
      }
      if (isInArea(*placemark)) foundPlacemarks.push_back(placemark);
    }
    LimitPlacemarkCount(foundPlacemarks, maxCount);
    for (const PlacemarkFullPtr& placemark : foundPlacemarks) {
      // Each placemark goes into the one list that belongs to the requested size; the other two
      // lists stay empty. Count is the same for all sizes.
      if (searchRequest.Size == PlacemarkSize::Full) {
        searchResult.PlacemarkFullDataList.push_back(placemark);
      } else if (searchRequest.Size == PlacemarkSize::Base) {
        const auto baseRecord = std::make_shared<PlacemarkBaseDataViewModel>();
        // Assigns only the part that both record types inherit, so the additional fields of the
        // full record are left out.
        static_cast<PlacemarkDataViewModel&>(*baseRecord) = *placemark;
        searchResult.PlacemarkBaseDataList.push_back(baseRecord);
      } else {
        const auto minimizedRecord = std::make_shared<PlacemarkMinimizedDataViewModel>();
        *minimizedRecord = {placemark->Id,          placemark->Geometry,   placemark->MainColor,
                            placemark->SecondColor, placemark->ObjectType, placemark->Subtype};
        searchResult.PlacemarkMinimizedDataList.push_back(minimizedRecord);
      }
      ++searchResult.Count;
    }
    // Smaller on maps, which show many symbols.
    constexpr int SYMBOL_PIXELS = std::is_same_v<Search, PlacemarkSearchInBboxRequest> ? 20 : 40;
    // Sends one symbol for each layer of the team, whether or not a placemark of this layer was
    // found.
    if (searchRequest.IncludeSymbols)
      for (const SceneLayerViewModel& layer : team.Layers)
        searchResult.Symbols.emplace_back(DataSourceSlugOfLayer(layer.Id),
                                          ToBase64(DrawSymbol(*ParseColour(layer.LayerColor), SYMBOL_PIXELS)));
    return JsonResponse(searchResult);
  }

  // Takes the source of the first placemark in the layer. This assumes that a layer is filled from
  // one source. A layer without placemarks gets its own id as a substitute.
  std::string DataSourceSlugOfLayer(const Guid& layerId) const {
    for (const PlacemarkFullPtr& placemark : Site.Placemarks)
      if (placemark->SceneLayer == layerId) return placemark->DataSourceSlug;
    return layerId.Text();
  }

  ServiceResponse SearchInRadius(const ApiCall& apiCall) {
    const auto searchRequest = ParseBody<PlacemarkSearchInRadiusRequest>(apiCall.Body());
    const SitePoint searchCentre = Site.ToSitePoint(searchRequest.Latitude, searchRequest.Longitude);
    return FindPlacemarks(apiCall, searchRequest, [&](const PlacemarkFullDataViewModel& placemark) {
      const std::vector<PointGeometry> points = PointsOf(placemark.Geometry);
      // Tests the segment from each point to the next. The last point is paired with itself, so
      // three points give the pairs 0-1, 1-2 and 2-2, and a single point is tested as a segment
      // without length. A geometry without points is never found. Latitudes and longitudes are
      // converted to site coordinates first, because the radius is in metres.
      for (std::size_t i = 0; i < points.size(); ++i) {
        const PointGeometry &from = points[i], &to = points[i + 1 < points.size() ? i + 1 : i];
        const double distance = DistanceToSegment(searchCentre, Site.ToSitePoint(from.Latitude, from.Longitude),
                                                  Site.ToSitePoint(to.Latitude, to.Longitude));
        if (distance <= searchRequest.RadiusInMeters) return true;
      }
      return false;
    });
  }

  ServiceResponse SearchInBox(const ApiCall& apiCall) {
    const auto searchRequest = ParseBody<PlacemarkSearchInBboxRequest>(apiCall.Body());
    // Tests whether the bounding rectangle of the placemark overlaps the requested box; touching
    // is enough. A diagonal line can therefore be found although it only passes by a corner of the
    // box.
    const auto isInBox = [&](const PlacemarkFullDataViewModel& placemark) {
      if (searchRequest.DisplayAtCalibration &&
          *searchRequest.DisplayAtCalibration != IsShownAtCalibration(placemark.ObjectTypeData))
        return false;
      const std::vector<PointGeometry> points = PointsOf(placemark.Geometry);
      const auto [southPoint, northPoint] = std::minmax_element(
          points.begin(), points.end(), [](const auto& a, const auto& b) { return a.Latitude < b.Latitude; });
      const auto [westPoint, eastPoint] = std::minmax_element(
          points.begin(), points.end(), [](const auto& a, const auto& b) { return a.Longitude < b.Longitude; });
      // The test for emptiness must stay first: without points the four iterators are end
      // iterators and must not be dereferenced.
      return !points.empty() && southPoint->Latitude <= searchRequest.MaxLatitude &&
             northPoint->Latitude >= searchRequest.MinLatitude && westPoint->Longitude <= searchRequest.MaxLongitude &&
             eastPoint->Longitude >= searchRequest.MinLongitude;
    };
    // For a negative count this becomes a huge number, but then it is not used: a count of 0 or
    // less means the maximum. A count of 50 gives 50, and 5000 gives 1000.
    const auto requestedCount = static_cast<std::size_t>(searchRequest.Count);
    return FindPlacemarks(
        apiCall, searchRequest, isInBox,
        searchRequest.Count > 0 ? std::min(requestedCount, MAX_PLACEMARKS_IN_BOX) : MAX_PLACEMARKS_IN_BOX);
  }

  // Changes a copy of the record. The image then points to the route of GetPlacemarkPicture, with
  // the id encoded because it becomes a path segment.
  ServiceResponse GetPlacemark(const ApiCall& apiCall) {
    PlacemarkFullDataViewModel placemark =
        WithSymbolImage(*FindPlacemarkById(apiCall.PathArguments[2], apiCall.PathArguments[3]));
    placemark.Image = ServerUrl() + "/pictures/" + PercentEncode(placemark.Id);
    return JsonResponse(placemark);
  }

  ServiceResponse GetPlacemarkPicture(const ApiCall& apiCall) {
    // Compares the id only, without the data source. A colour that cannot be parsed gives a white
    // symbol.
    for (const PlacemarkFullPtr& placemark : Site.Placemarks)
      if (placemark->Id == apiCall.PathArguments[0])
        return {200, DrawSymbol(ParseColour(placemark->MainColor).value_or(WHITE), 256), PNG_MIME_TYPE};
    throw HttpError{404, "There is no such picture."};
  }

  ServiceResponse GetTeamLogo(const ApiCall& apiCall) {
    const Guid teamId = GuidFromText(apiCall.PathArguments[0] + apiCall.PathArguments[1]);
    // Derives a colour from the slugs, so a team keeps its colour without any stored logo. A hash
    // that ends in 50 gives the ratio 0.5 and thus red 0.55, green 0.35 and blue 0.55. Higher
    // ratios are redder, lower ones bluer.
    const auto colourRatio = static_cast<float>(std::hash<Guid>()(teamId) % 100) / 100;
    const Colour logoColour{0.3f + 0.5f * colourRatio, 0.35f, 0.8f - 0.5f * colourRatio, 1};
    // The limits keep a request from asking for an empty or enormous image.
    return {200, DrawSymbol(logoColour, static_cast<int>(std::clamp(apiCall.QueryNumber("width"), 16.0, 1024.0))),
            PNG_MIME_TYPE};
  }
};

}  // namespace

std::unique_ptr<DemoService> MakePlacemarksService(DemoOrganisation& organisation) {
  return std::make_unique<PlacemarksService>(organisation);
}

}  // namespace plom
