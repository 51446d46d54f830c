// Terrain heights and the kinds of tiles that the backend and the elevation service offer.
#pragma once

#include <vector>

#include "Describe.h"

namespace plom {

enum class TileDataType {
  ArcGisImagery,
  OsmBuildings,
  BingImagery,
  ArcGisRoadsAndLabelsImagery,
  BingRoadsAndLabelsImagery,
  StreetImagery,
  BingElevation,
  BingHybrid
};
PLOM_DESCRIBE_ENUM(TileDataType, ArcGisImagery, OsmBuildings, BingImagery, ArcGisRoadsAndLabelsImagery,
                   BingRoadsAndLabelsImagery, StreetImagery, BingElevation, BingHybrid)

// Heights above the geoid, or above the WGS84 ellipsoid.
enum class ElevationType : std::uint8_t { Orthometric, Ellipsoidal };
PLOM_DESCRIBE_ENUM(ElevationType, Orthometric, Ellipsoidal)

// A grid of heights in metres, row after row.
struct ElevationData {
  int Columns = 0;
  int Rows = 0;
  float Min = 0;
  float Max = 0;
  std::vector<float> Heights;
};

// The heights of a terrain tile, the northernmost row first. Its extent follows from the tile's key.
using EllipsoidData = ElevationData;

}  // namespace plom
