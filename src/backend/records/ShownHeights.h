// The heights at which placemarks are shown. If a placemark is clamped to the ground, the heights of its points are
// ignored, and the record's is used. The records keep the numbers that the server sent, and send them back unchanged.
#pragma once

#include "PlacemarkData.h"

namespace plom {

// Returns the recorded height in metres, or nullopt if it is not a real one: some databases store a number such as 9999
// or -999 if they have no height.
std::optional<double> ValidHeight(std::optional<double> recorded);

// Returns the point's own height, or else the record's. The record's AltitudeMode defines above what it is. Laterals
// and points of an unknown type always use their own height, or 0 without one.
double ShownHeight(const PlacemarkDataViewModel& record, const PointGeometry& point);

// Return the height of each vertex: its own, or else the record's. If both are missing, the height is interpolated
// between the nearest vertices that have one. At the ends of a line it is that of the nearest such vertex.
std::vector<double> ShownHeights(const PlacemarkDataViewModel& record, const LineGeometry& line);
std::vector<double> ShownHeights(const PlacemarkDataViewModel& record, const PolygonGeometry& area);

}  // namespace plom
