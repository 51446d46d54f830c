// Loads images of streets, and finds the position at which the nearest image was taken.
#pragma once

#include "Places.h"
#include "RestClient.h"

namespace plom {

class GoogleStreetViewApiClient {
 public:
  GoogleStreetViewApiClient(std::string googleApiKey, SessionPtr executionContext);

  // Returns the bytes of an image. Its size is in pixels, the angles are in degrees.
  RoutineOf<std::string> GetStreetViewImagery(double latitude, double longitude, int width, int height, double heading,
                                              double pitch, double fov) const;
  RoutineOf<ImageMetadataViewModel> GetStreetViewImageryMetadata(double latitude, double longitude) const;

 private:
  RestClient _client;
};

}  // namespace plom
