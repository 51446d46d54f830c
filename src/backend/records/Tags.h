// Tags and notes that users create. Each may be linked to a placemark.
#pragma once

#include "GeoCoordinateJson.h"
#include "PlacemarkData.h"

namespace plom {

enum class TagType { Comment, Success, Warning, Critical };
PLOM_DESCRIBE_ENUM(TagType, Comment, Success, Warning, Critical)

struct GeoCoordinateViewModel {
  double Latitude = 0;
  double Longitude = 0;
  double Altitude = 0;  // metres

  // The result always has an altitude. Throws std::out_of_range if latitude or longitude exceed ±90° or ±180°.
  GeoCoordinate ToGeoCoordinate() const { return {Latitude, Longitude, Altitude}; }
};
PLOM_DESCRIBE(GeoCoordinateViewModel, Latitude, Longitude, Altitude)

// A tag as the backend stores it.
struct TagViewModel {
  Guid Id;
  UtcTime CreatedAtUtc{};
  UtcTime LastUpdatedAtUtc{};
  bool IsDeleted = false;
  Guid CompanyId;
  std::string TeamId;
  std::string CreatorDevice;
  std::string CreatorDeviceId;
  GeoCoordinateViewModel GeoLocation;
  TagType Type{};
  std::string Comment;
  std::string Photo;       // URL of the image
  std::string Recording;   // URL of the sound
  std::string ObjectId;    // the linked placemark's id. The next five members also describe this placemark
  std::string ObjectType;  // number of an ObjectType
  std::optional<Guid> LayerId;
  std::string LayerName;
  std::string DataSourceSlug;
  std::optional<Guid> DataSourceId;
};
PLOM_DESCRIBE(TagViewModel, Id, CreatedAtUtc, LastUpdatedAtUtc, IsDeleted, CompanyId, TeamId, CreatorDevice,
              CreatorDeviceId, GeoLocation, Type, Comment, Photo, Recording, ObjectId, ObjectType, LayerId, LayerName,
              DataSourceSlug, DataSourceId)

// The placemark to which a new tag or note is linked. All members are absent if there is none.
struct PlacemarkLink {
  PlacemarkLink() = default;
  explicit PlacemarkLink(const PlacemarkPtr& placemark);

  std::optional<std::string> ObjectId;
  std::optional<plom::ObjectType> ObjectType;
  std::optional<Guid> LayerId;  // id of the feature layer's configuration
  std::optional<std::string> LayerName;
  std::optional<std::string> DataSourceSlug;
  std::optional<Guid> DataSourceId;
};

struct TagCreateViewModel : PlacemarkLink {
  using PlacemarkLink::PlacemarkLink;

  GeoCoordinate GeoLocation;
  std::string CreatorDevice;
  TagType Type{};
  std::optional<std::string> Comment;
  std::optional<std::string> Photo;
  std::optional<std::string> Recording;
};
PLOM_DESCRIBE(TagCreateViewModel, GeoLocation, CreatorDevice, Type, Comment, Photo, Recording, ObjectId, ObjectType,
              LayerId, LayerName, DataSourceSlug, DataSourceId)

struct NoteCreateViewModel : PlacemarkLink {
  using PlacemarkLink::PlacemarkLink;

  std::string Latitude;  // degrees as text, with a decimal point
  std::string Longitude;
  double Azimuth = 0;  // degrees
  std::string DeviceId;
  std::optional<std::string> Screenshot;  // URL of an uploaded file
  std::optional<std::string> AudioMessage;
  std::optional<std::string> TextMessage;
  std::optional<std::string> VideoRecord;
};
PLOM_DESCRIBE(NoteCreateViewModel, Latitude, Longitude, Azimuth, DeviceId, Screenshot, AudioMessage, TextMessage,
              VideoRecord, ObjectId, ObjectType, LayerId, LayerName, DataSourceSlug, DataSourceId)

}  // namespace plom
