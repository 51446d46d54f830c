// Searches for placemarks around a point or in a box.
#pragma once

#include "PlacemarkData.h"

namespace plom {

enum class PlacemarkSize { Full, Base, Minimized };
PLOM_DESCRIBE_ENUM(PlacemarkSize, Full, Base, Minimized)

enum class PlacemarksSearchStatus : std::uint8_t { Success, PartialSuccess, GisUnavailable };
PLOM_DESCRIBE_ENUM(PlacemarksSearchStatus, Success, PartialSuccess, GisUnavailable)

struct PlacemarkSearchInRadiusRequest {
  double Latitude = 0;
  double Longitude = 0;
  std::int32_t RadiusInMeters = 0;
  std::optional<std::vector<ObjectType>> TypeFilter;  // absent: all
  std::optional<std::vector<Guid>> Layers;            // absent: all
  PlacemarkSize Size = PlacemarkSize::Full;
  bool IncludeSymbols = false;
};
PLOM_DESCRIBE(PlacemarkSearchInRadiusRequest, Latitude, Longitude, RadiusInMeters, TypeFilter, Layers, Size,
              IncludeSymbols)

struct PlacemarkSearchInBboxRequest {
  double MinLatitude = 0;
  double MinLongitude = 0;
  double MaxLatitude = 0;
  double MaxLongitude = 0;
  std::optional<std::vector<ObjectType>> TypeFilter;
  std::optional<std::vector<Guid>> Layers;
  PlacemarkSize Size = PlacemarkSize::Full;
  std::int32_t Count = 0;
  std::optional<bool> DisplayAtCalibration;  // absent: no filter
  bool IncludeSymbols = false;
};
PLOM_DESCRIBE(PlacemarkSearchInBboxRequest, MinLatitude, MinLongitude, MaxLatitude, MaxLongitude, TypeFilter, Layers,
              Size, Count, DisplayAtCalibration, IncludeSymbols)

struct PlacemarksSearchResult {
  PlacemarkList<PlacemarkFullDataViewModel> PlacemarkFullDataList;
  PlacemarkList<PlacemarkBaseDataViewModel> PlacemarkBaseDataList;
  std::vector<std::shared_ptr<PlacemarkMinimizedDataViewModel>> PlacemarkMinimizedDataList;
  std::int32_t Count = 0;
  PlacemarkSize ReturnedPlacemarkSize = PlacemarkSize::Full;
  PlacemarksSearchStatus Status = PlacemarksSearchStatus::Success;
  JsonMap<std::string> Symbols;  // images as base64
};
PLOM_DESCRIBE(PlacemarksSearchResult, PlacemarkFullDataList, PlacemarkBaseDataList, PlacemarkMinimizedDataList, Count,
              ReturnedPlacemarkSize, Status, Symbols)

// The result of a search. It is passed on as a shared pointer, because a copy of all its records takes long.
using PlacemarksSearchResultPtr = std::shared_ptr<const PlacemarksSearchResult>;

struct PlacemarksTextSearchResult {
  std::vector<PlacemarkRefDataViewModel> Placemarks;
  std::int32_t Total = 0;
};
PLOM_DESCRIBE(PlacemarksTextSearchResult, Placemarks, Total)

}  // namespace plom
