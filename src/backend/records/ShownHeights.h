// The heights at which placemarks are shown. If a placemark is clamped to the ground, its record's altitude is used
// instead of the heights of its points. The records themselves stay unchanged, as their numbers are sent back to the
// server.
#pragma once

#include "PlacemarkData.h"

namespace plom {

// Returns the recorded height in metres, or nullopt if the number only means "no height", as 9999 and -999 do in some
// databases.
std::optional<double> ValidHeight(std::optional<double> recordedHeight);

// Returns the point's own height, above the ground or the ellipsoid, depending on AltitudeMode. If it is missing or 0,
// or if AltitudeMode is ClampToGround, returns the record's altitude instead. Laterals and objects of an unknown type
// never use the record's altitude. Without a height of their own, they are shown at 0.
double ShownHeight(const PlacemarkDataViewModel& record, const PointGeometry& point);

// Return the height of each vertex: its own or, if that is missing or 0, the record's altitude. If both are missing,
// the height is interpolated between the nearest vertices with a height, or copied from the nearest one at the ends of
// a line. With AltitudeMode::ClampToGround, all vertices get the record's altitude.
std::vector<double> ShownHeights(const PlacemarkDataViewModel& record, const LineGeometry& line);
std::vector<double> ShownHeights(const PlacemarkDataViewModel& record, const PolygonGeometry& area);

}  // namespace plom
