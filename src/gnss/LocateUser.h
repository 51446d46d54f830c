// The user's position and heading, with their source. Call these functions each time, and don't store the results: the
// user may have driven somewhere else.
#pragma once

#include "GeoCoordinate.h"
#include "GnssData.h"

namespace plom {

enum class LocationSource : std::uint8_t { None, Scene, Gnss };
PLOM_DESCRIBE_ENUM(LocationSource, None, Scene, Gnss)

struct LocationEstimate {
  GeoCoordinate Place;  // with the source Gnss, it has an altitude only if the fix has one
  LocationSource Source = LocationSource::None;
  GnssData Fix;  // the fix that was used; invalid unless the source is Gnss
};

// Returns the best estimate of the user's position:
// - the scene's position, if it is reliable
// - the position by GNSS, if it clearly contradicts the scene's position
// - otherwise the scene's position, with the source None
// If the scene's position has never been known, this is the same as LocateByGnss().
LocationEstimate LocateUser();
// Returns the position by GNSS, even if the scene's position is better. Without a valid fix, returns the company's
// default location with the source None. The source is also None if the fix does not tell where the phone is.
LocationEstimate LocateByGnss();

// Degrees clockwise from north. Returns the scene's heading if it is reliable, otherwise the compass heading. If the
// compass does not work, this is the scene's heading again.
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
