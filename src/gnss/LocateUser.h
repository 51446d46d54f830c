// Functions that return the user's position and heading, and their sources. Call them each time, and don't store the
// results: the user may have driven somewhere else.
#pragma once

#include "GeoCoordinate.h"
#include "GnssData.h"

namespace plom {

enum class LocationSource : std::uint8_t { None, Scene, Gnss };
PLOM_DESCRIBE_ENUM(LocationSource, None, Scene, Gnss)

struct LocationEstimate {
  GeoCoordinate Position;  // without an altitude if the source is Gnss and the fix has none
  LocationSource Source = LocationSource::None;
  GnssData Fix;  // the fix that was used; invalid unless the source is Gnss
};

// Returns the best estimate of the user's position:
// - the user's position in the scene, if the scene is reliable
// - otherwise the position by GNSS, if it is clearly far from the position in the scene
// - otherwise the position in the scene, with the source None
// Before the scene is placed for the first time, returns the result of LocateByGnss().
LocationEstimate LocateUser();
// Returns the position by GNSS, even if the position in the scene is better. The source is None in two cases:
// - There is no valid fix. Then the place is the company's default location.
// - The receiver is probably not with the user, so the phone's position is unknown. Then the place is the receiver's.
LocationEstimate LocateByGnss();

// Returns the scene's heading if it is reliable, otherwise the compass heading, in degrees clockwise from north. If the
// compass does not work, returns the scene's heading although it is not reliable.
double FindUserHeading();

enum class HeadingSource : std::uint8_t { None, Compass, Scene };  // the most reliable is last
PLOM_DESCRIBE_ENUM(HeadingSource, None, Compass, Scene)
HeadingSource FindHeadingSource();

// True if the scene's heading is not reliable, and differs from the compass by 25 degrees or more. A car nearby
// disturbs the compass by less.
bool IsSceneHeadingWrong();

// The default location of the active company. Empty if there is no company, or if the map cannot show its location.
std::optional<GeoCoordinate> FindCompanyLocation();

}  // namespace plom
