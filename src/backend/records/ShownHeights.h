// How high that is shown which is on record. Records keep the numbers that they came with, and so send them back.
#pragma once

#include "PlacemarkData.h"

namespace plom {

// A height on record in metres, or none: databases that know none write a number that can be none, as 9999 or -999.
std::optional<double> ValidHeight(std::optional<double> recorded);

// Of a point, counted as its record's AltitudeMode says: its own height, else the record's. A lateral and a point of
// unknown kind have none but their own.
double ShownHeight(const PlacemarkDataViewModel& record, const PointGeometry& point);

// Of each corner: its own height, else the record's. Where there is neither, the corner lies on the straight way
// between the next ones that have a height, and at an end as high as the next one.
std::vector<double> ShownHeights(const PlacemarkDataViewModel& record, const LineGeometry& line);
std::vector<double> ShownHeights(const PlacemarkDataViewModel& record, const PolygonGeometry& area);

}  // namespace plom
