// Public services: places by name, street images, a place without a receiver.
#include "DemoService.h"
#include "Places.h"

namespace plom {
namespace {

constexpr int STREET_VIEW_PIXELS = 640;

struct Address {
  const char* Name;
  const char* Text;
  SitePoint Point;
};
constexpr std::array<Address, 5> ADDRESSES{{{"Demo Street", "Demo Street 1, Demo Town", {0, 0}},
                                            {"Pumping station", "Demo Street 24, Demo Town", {58, -9}},
                                            {"Corner of Demo Street", "", {-88, 0}},
                                            {"Harbour office", "Quay Road 7, Demo Town", {640, 380}},
                                            {"Depot", "Mill Lane 2, Other Town", {-5200, 3100}}}};

class PlacesService : public DemoService {
 public:
  explicit PlacesService(DemoOrganisation& organisation) : DemoService(organisation) {
    using enum Access;
    Add("GET", "/maps/api/place/findplacefromtext/json", Session, &PlacesService::FindPlace);
    Add("GET", "/maps/api/streetview", Session, &PlacesService::GetStreetView, DRAWN);
    Add("GET", "/maps/api/streetview/metadata", Session, &PlacesService::DescribeStreetView);
    Add("POST", "/geolocation/v1/geolocate", Session, &PlacesService::Locate);
  }

 private:
  LocationViewModel LocationOf(const SitePoint& point) const {
    const GeoCoordinate place = Site.CoordinateOf(point);
    return {place.Latitude, place.Longitude};
  }
  Answer FindPlace(const Call& call) {
    const std::string wanted = ToLowerInvariant(call.Query("input"));
    PlaceViewModel found;
    for (const Address& address : ADDRESSES) {
      if (ToLowerInvariant(Format("{0} {1}", address.Name, address.Text)).find(wanted) == std::string::npos) continue;
      CandidateViewModel& place = found.Candidates.emplace_back();
      place.Name = address.Name;
      place.FormattedAddress = address.Text;
      place.Geometry.Location = LocationOf(address.Point);
      place.PlaceId = ToText(GuidOf(address.Name));
    }
    if (found.Candidates.empty()) found.Status = PlacesStatusCodeViewModel::ZERO_RESULTS;
    return {200, Format(R"({{"candidates":{0},"status":"{1}"}})", ToJson(found.Candidates), ToText(found.Status))};
  }

  Answer GetStreetView(const Call& call) {
    const std::vector<double> place = Numbers(call.Query("location"));
    if (place.size() != 2) throw Refusal{400, "The location is a latitude and a longitude."};
    return {200,
            Pictures.StreetView(place[0], place[1], call.Number("heading"), call.Number("pitch"), STREET_VIEW_PIXELS),
            "image/jpeg"};
  }
  Answer DescribeStreetView(const Call& call) {
    const std::vector<double> place = Numbers(call.Query("location"));
    if (place.size() != 2) throw Refusal{400, "The location is a latitude and a longitude."};
    const SitePoint point = Site.PointOf(place[0], place[1]);
    if (std::hypot(point.East, point.North) > 300) return {200, R"({"status":"ZERO_RESULTS"})"};
    return {
        200,
        Format(
            R"({{"status":"OK","date":"2024-05","location":{{"lat":{0},"lng":{1}}},"pano_id":"demo","copyright":"Demo"}})",
            place[0], place[1])};
  }
  Answer Locate(const Call&) { return {200, Format(R"({{"location":{0},"accuracy":25}})", ToJson(LocationOf({})))}; }
};

}  // namespace

std::unique_ptr<DemoService> MakePlacesService(DemoOrganisation& organisation) {
  return std::make_unique<PlacesService>(organisation);
}

}  // namespace plom
