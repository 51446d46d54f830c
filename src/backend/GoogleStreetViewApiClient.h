// Images of streets, and where the nearest one was taken.
#pragma once

#include "Places.h"
#include "RestClient.h"

namespace plom {

class GoogleStreetViewApiClient {
 public:
  GoogleStreetViewApiClient(std::string googleApiKey, SessionPtr executionContext);

  // std::string: the bytes of the image. Size in pixels, angles in degrees.
  Routine GetStreetViewImagery(double latitude, double longitude, int width, int height, double heading, double pitch,
                               double fov) const;
  Routine GetStreetViewImageryMetadata(double latitude, double longitude) const;  // ImageMetadataViewModel

 private:
  RestClient _client;
};

}  // namespace plom
