// Public services: search for places, street images, and the position of a phone without GNSS.
#include "DemoService.h"
#include "Image.h"
#include "Places.h"

namespace plom {
namespace {

// FindPlace refuses a request that names any other field.
constexpr std::array<std::string_view, 9> SUPPORTED_PLACE_FIELDS{
    "formatted_address", "geometry", "icon", "name", "permanently_closed", "photos", "place_id", "plus_code", "types"};

constexpr const char* JPEG_MIME_TYPE = "image/jpeg";
// Both the width and the height; the size in a request is not read.
constexpr int STREET_VIEW_PIXELS = 640;
// Metres from one street image to the next, and from the site's origin to the last images on both sides.
constexpr double STREET_IMAGE_SPACING = 10, MAX_STREET_IMAGE_DISTANCE = 80;

struct Address {
  const char* Name;
  // May be empty, as for the street corner; the search then depends on the name alone.
  const char* Text;
  SitePoint Point;
};
// The points are metres east and north of the site's origin. The last two lie far outside the
// range of the street images.
constexpr std::array<Address, 5> ADDRESSES{{{"Demo Street", "Demo Street 1, Demo Town", {0, 0}},
                                            {"Pumping station", "Demo Street 24, Demo Town", {58, -9}},
                                            {"Corner of Demo Street", "", {-88, 0}},
                                            {"Harbour office", "Quay Road 7, Demo Town", {640, 380}},
                                            {"Depot", "Mill Lane 2, Other Town", {-5200, 3100}}}};

class PlacesService : public DemoService {
 public:
  explicit PlacesService(DemoOrganisation& organisation) : DemoService(organisation) {
    using enum Access;
    // These routes need the session header but no access token.
    AddRoute("GET", "/maps/api/place/findplacefromtext/json", Session, &PlacesService::FindPlace);
    AddRoute("GET", "/maps/api/streetview", Session, &PlacesService::GetStreetView, CONCURRENT_ROUTE);
    AddRoute("GET", "/maps/api/streetview/metadata", Session, &PlacesService::DescribeStreetView);
    AddRoute("POST", "/geolocation/v1/geolocate", Session, &PlacesService::LocatePhone);
  }

 private:
  LocationViewModel ToLatitudeLongitude(const SitePoint& point) const {
    const GeoCoordinate coordinate = Site.ToGeoCoordinate(point);
    return {coordinate.Latitude, coordinate.Longitude};
  }
  // Finds addresses by a part of their text. Like the real service, returns the status 200 even for refused requests.
  ServiceResponse FindPlace(const ApiCall& apiCall) {
    // Checks the fields before searching, and the first unsupported one ends the request. Empty
    // entries are skipped, so a missing fields parameter is accepted too.
    for (const std::string& requestedField : Split(apiCall.QueryParameter("fields"), ','))
      if (!requestedField.empty() &&
          std::ranges::find(SUPPORTED_PLACE_FIELDS, requestedField) == SUPPORTED_PLACE_FIELDS.end())
        return {200, Format(R"({{"candidates":[],"error_message":"Unsupported field name '{0}'","status":"{1}"}})",
                            requestedField, PlacesStatusCodeViewModel::INVALID_REQUEST)};
    // Name and text are searched as one string without regard to case. The input "demo street"
    // finds the first three addresses: two by their text and the corner by its name. An empty
    // input finds all of them.
    const std::string searchText = ToLowerInvariant(apiCall.QueryParameter("input"));
    PlaceViewModel searchResult;
    for (const Address& address : ADDRESSES) {
      if (ToLowerInvariant(Format("{0} {1}", address.Name, address.Text)).find(searchText) == std::string::npos)
        continue;
      CandidateViewModel& foundPlace = searchResult.Candidates.emplace_back();
      foundPlace.Name = address.Name;
      foundPlace.FormattedAddress = address.Text;
      foundPlace.Geometry.Location = ToLatitudeLongitude(address.Point);
      // Derived from the name, so the addresses need different names to get different ids.
      foundPlace.PlaceId = ToText(GuidFromText(address.Name));
    }
    if (searchResult.Candidates.empty()) searchResult.Status = PlacesStatusCodeViewModel::ZERO_RESULTS;
    return {200, Format(R"({{"candidates":{0},"status":"{1}"}})", ToJson(searchResult.Candidates),
                        ToText(searchResult.Status))};
  }

  // Returns the position of the nearest street image, or nullopt if this image is outside the requested radius. The
  // images were taken in the middle of the road.
  std::optional<SitePoint> FindNearestImage(const ApiCall& apiCall) const {
    // Used if the radius is missing or is not a number.
    constexpr double DEFAULT_RADIUS = 50;
    const std::vector<double> coordinates = ParseNumbers(apiCall.QueryParameter("location"));
    if (coordinates.size() != 2) throw HttpError{400, "The location is a latitude and a longitude."};
    const SitePoint requestedPosition = Site.ToSitePoint(coordinates[0], coordinates[1]);
    // Rounds to the nearest multiple of the spacing and then limits it to the ends of the street.
    // A request at east 37, north 5 gets the image at 40, about 5.8 m away. A request at east 140
    // gets the last image at 80, but this is 60 m away and thus outside the default radius.
    const double nearestImageEast = std::round(requestedPosition.East / STREET_IMAGE_SPACING) * STREET_IMAGE_SPACING;
    const SitePoint imagePosition{std::clamp(nearestImageEast, -MAX_STREET_IMAGE_DISTANCE, MAX_STREET_IMAGE_DISTANCE),
                                  0};
    const bool isInRadius = std::hypot(imagePosition.East - requestedPosition.East, requestedPosition.North) <=
                            ParseDouble(apiCall.QueryParameter("radius")).value_or(DEFAULT_RADIUS);
    return isInRadius ? std::optional(imagePosition) : std::nullopt;
  }
  ServiceResponse GetStreetView(const ApiCall& apiCall) {
    constexpr Colour NO_IMAGE_COLOUR{0.9f, 0.89f, 0.87f, 1};
    constexpr int JPEG_QUALITY = 85;
    const double heading = apiCall.QueryNumber("heading");
    // Both 0 and 360 are allowed, although they are the same direction. The check comes first, so
    // a wrong heading is refused even where there is no image.
    if (heading < 0 || heading > 360) throw HttpError{400, "A heading lies between 0 and 360 degrees."};
    const auto imagePosition = FindNearestImage(apiCall);
    // A place without an image still gets the status 200 and a picture of one plain colour.
    // Clients can tell the difference only with the metadata request.
    if (!imagePosition)
      return {200, EncodeJpg(Image(STREET_VIEW_PIXELS, STREET_VIEW_PIXELS, NO_IMAGE_COLOUR), JPEG_QUALITY),
              JPEG_MIME_TYPE};
    return {200, Pictures.DrawStreetView(*imagePosition, heading, apiCall.QueryNumber("pitch"), STREET_VIEW_PIXELS),
            JPEG_MIME_TYPE};
  }
  ServiceResponse DescribeStreetView(const ApiCall& apiCall) {
    // Uses the same search as GetStreetView, so both agree about whether there is an image if they
    // get the same location and radius.
    const auto imagePosition = FindNearestImage(apiCall);
    if (!imagePosition) return {200, R"({"status":"ZERO_RESULTS"})"};
    // The location is that of the image, not the requested one. The id ends in the image's
    // position along the street, which distinguishes all images.
    return {200, Format(R"({{"status":"OK","date":"2024-05","location":{0},"pano_id":"demo {1}","copyright":"Demo"}})",
                        ToJson(ToLatitudeLongitude(*imagePosition)), imagePosition->East)};
  }
  // Ignores the request's content and always places the phone at the site's origin.
  ServiceResponse LocatePhone(const ApiCall&) {
    return {200, Format(R"({{"location":{0},"accuracy":25}})", ToJson(ToLatitudeLongitude({})))};
  }
};

}  // namespace

std::unique_ptr<DemoService> MakePlacesService(DemoOrganisation& organisation) {
  return std::make_unique<PlacesService>(organisation);
}

}  // namespace plom
