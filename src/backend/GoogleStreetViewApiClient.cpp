/*
 * Requests street images and the metadata that belongs to a position, both from the server that is
 * also used for places. The image comes back as raw bytes, the metadata as a parsed view model.
 * The key is given to the client once and fills {key} in both templates, which is why the requests
 * are sent without the session's authorisation.
 */
#include "GoogleStreetViewApiClient.h"

#include "AppSettings.h"
#include "ThrowIfEmpty.h"

namespace plom {
namespace {

constexpr const char* IMAGERY_URL =
    "/maps/api/"
    "streetview?location={latitude},{longitude}&size={size}&heading={heading}&pitch={pitch}&fov={fov}&key={key}";
// The search radius is part of the template, so callers cannot change it.
constexpr const char* METADATA_URL =
    "/maps/api/streetview/metadata?location={latitude},{longitude}&key={key}&radius=10";

// Returns the same direction as an angle from 0 to 360 degrees. The service accepts no other angles.
double NormalizeDegrees(double degrees) { return degrees - 360 * std::floor(degrees / 360); }

}  // namespace

GoogleStreetViewApiClient::GoogleStreetViewApiClient(std::string googleApiKey, SessionPtr executionContext)
    : _client(AppSettings::Instance().PlacesServerUrl, std::move(executionContext), {{"key", googleApiKey}}) {
  // Runs after the client has been built, so an empty key makes the constructor throw and no
  // object comes into being.
  ThrowIfEmpty(googleApiKey, "googleApiKey");
}

RoutineOf<std::string> GoogleStreetViewApiClient::GetStreetViewImagery(double latitude, double longitude, int width,
                                                                       int height, double heading, double pitch,
                                                                       double fov) const {
  // Only the heading is normalised, so callers may pass any turn: -90 gives -90 - 360 * (-1) =
  // 270, and 450 gives 90. Pitch and field of view are sent as they are. A width of 640 and a
  // height of 480 become the size 640x480.
  return _client.LoadImageBytes({.UrlTemplate = IMAGERY_URL,
                                 .Parameters = {{"latitude", NumberText(latitude)},
                                                {"longitude", NumberText(longitude)},
                                                {"size", Format("{0}x{1}", width, height)},
                                                {"heading", NumberText(NormalizeDegrees(heading))},
                                                {"pitch", NumberText(pitch)},
                                                {"fov", NumberText(fov)}},
                                 .IsAuthorized = false});
}

RoutineOf<ImageMetadataViewModel> GoogleStreetViewApiClient::GetStreetViewImageryMetadata(double latitude,
                                                                                          double longitude) const {
  return _client.Read<ImageMetadataViewModel>(
      {.UrlTemplate = METADATA_URL,
       .Parameters = {{"latitude", NumberText(latitude)}, {"longitude", NumberText(longitude)}},
       .IsAuthorized = false});
}

}  // namespace plom
