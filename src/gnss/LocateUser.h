// Where the user is, who says so, and which way he looks: the one answer for whatever tells of him. It is asked each
// time anew, and nobody keeps what it said: he may have driven on.
#pragma once

#include "GeoCoordinate.h"
#include "GnssData.h"

namespace plom {

enum class LocationSource : std::uint8_t { None, Scene, Gnss };
PLOM_DESCRIBE_ENUM(LocationSource, None, Scene, Gnss)

struct LocationEstimate {
  GeoCoordinate Place;  // by the phone it has an altitude only if the fix has one
  LocationSource Source = LocationSource::None;
  GnssData Fix;  // which tells it; an invalid one unless the phone does
};

// His place in the scene, as long as somebody vouches for that. Else the phone's own fix, where it is sure that he is
// elsewhere or nobody has ever told the scene's place. Else the scene's, which nobody tells then; before the first
// calibration that is where the company works.
LocationEstimate LocateUser();
// The phone's own fix, also where the scene knows better; without one nobody tells it.
LocationEstimate LocateByGnss();

// Degrees clockwise from north: his heading in the scene, as long as somebody vouches for that. Else the compass's,
// once it runs; where there is none, the scene's all the same.
double FindUserHeading();

enum class HeadingSource : std::uint8_t { None, Compass, Scene };  // the later the surer
PLOM_DESCRIBE_ENUM(HeadingSource, None, Compass, Scene)
HeadingSource FindHeadingSource();

// Against a compass that runs, where nobody vouches for the scene's heading: by more than a car beside it makes it err.
bool IsSceneHeadingWrong();

// Where the active company works, for want of a better place; none where no map shows it.
std::optional<GeoCoordinate> FindCompanyLocation();

}  // namespace plom
