// Where the user is, for what tells his own place. That is his place in the scene, unless nobody vouches for the scene
// and the phone itself is sure to be elsewhere: then it is the phone's own fix.
#pragma once

#include "GeoCoordinate.h"
#include "GnssData.h"

namespace plom {

struct OwnPlace {
  GeoCoordinate Place;
  GnssData Fix;  // which tells it; an invalid one when the scene does
};
OwnPlace FindOwnPlace();

}  // namespace plom
