// Responses of the place search and of the street imagery service.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "Json.h"

namespace plom {

struct LocationViewModel {
  double Latitude = 0;
  double Longitude = 0;
};
PLOM_DESCRIBE(LocationViewModel, (Latitude, "lat"), (Longitude, "lng"))

struct ViewportViewModel {
  LocationViewModel Northeast;
  LocationViewModel Southwest;
};
PLOM_DESCRIBE(ViewportViewModel, Northeast, Southwest)

struct GeometryViewModel {
  LocationViewModel Location;
  ViewportViewModel Viewport;
};
PLOM_DESCRIBE(GeometryViewModel, Location, Viewport)

struct PhotoViewModel {
  std::string PhotoReference;
  std::int32_t Height = 0;  // pixels
  std::int32_t Width = 0;
  std::vector<std::string> HtmlAttributions;
};
PLOM_DESCRIBE(PhotoViewModel, (PhotoReference, "photo_reference"), Height, Width,
              (HtmlAttributions, "html_attributions"))

struct CandidateViewModel {
  std::string Id;
  std::string FormattedAddress;
  GeometryViewModel Geometry;
  std::string Icon;
  std::string Name;
  bool PermanentlyClosed = false;
  std::vector<PhotoViewModel> Photos;
  std::string PlaceId;
  std::string PlusCode;
  std::string Scope;
  std::vector<std::string> Types;

  // Returns the address, or else the coordinates in the user's number format, for the list of results.
  std::string GetReadableIdentificator() const;
};
PLOM_DESCRIBE(CandidateViewModel, Id, (FormattedAddress, "formatted_address"), Geometry, Icon, Name,
              (PermanentlyClosed, "permanently_closed"), Photos, (PlaceId, "place_id"), (PlusCode, "plus_code"), Scope,
              Types)

enum class PlacesStatusCodeViewModel {
  OK,
  ZERO_RESULTS,
  OVER_QUERY_LIMIT,
  REQUEST_DENIED,
  INVALID_REQUEST,
  UNKNOWN_ERROR
};
PLOM_DESCRIBE_ENUM(PlacesStatusCodeViewModel, OK, ZERO_RESULTS, OVER_QUERY_LIMIT, REQUEST_DENIED, INVALID_REQUEST,
                   UNKNOWN_ERROR)

struct PlaceViewModel {
  std::vector<CandidateViewModel> Candidates;
  PlacesStatusCodeViewModel Status{};
  std::string ErrorMessage;
};
PLOM_DESCRIBE(PlaceViewModel, Candidates, Status, (ErrorMessage, "error_message"))

enum class StatusCodeViewModel {
  OK,
  ZERO_RESULTS,
  NOT_FOUND,
  OVER_QUERY_LIMIT,
  REQUEST_DENIED,
  INVALID_REQUEST,
  UNKNOWN_ERROR
};
PLOM_DESCRIBE_ENUM(StatusCodeViewModel, OK, ZERO_RESULTS, NOT_FOUND, OVER_QUERY_LIMIT, REQUEST_DENIED, INVALID_REQUEST,
                   UNKNOWN_ERROR)

struct ImageMetadataViewModel {
  std::string Copyright;
  UtcTime Date{};  // exact to the month
  LocationViewModel Location;
  std::string PanoramaId;
  StatusCodeViewModel Status{};
};
PLOM_DESCRIBE(ImageMetadataViewModel, Copyright, Date, Location, (PanoramaId, "pano_id"), Status)

}  // namespace plom
