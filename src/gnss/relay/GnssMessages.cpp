#include "GnssMessages.h"

#include "GeoCoordinate.h"
#include "Json.h"
#include "TimeOfDay.h"

namespace plom {

// The longest span of time stands for none.
template <>
struct JsonConverter<std::optional<Duration>> {
  static constexpr const char* UNKNOWN = "10675199.02:48:05.4775807";
  static std::optional<Duration> Read(const JsonValue& value) {
    if (value.IsNull()) return {};
    const std::string text = value.AsText();
    const auto duration = ParseDuration(text);
    if (!duration) throw JsonError("expected a span of time, not \"" + text + "\".");
    return duration < ParseDuration(UNKNOWN) ? duration : std::nullopt;
  }
  static void Write(JsonWriter& writer, const std::optional<Duration>& duration) {
    writer.Value(std::string_view(duration ? DurationText(*duration) : UNKNOWN));
  }
};

PLOM_DESCRIBE(GnssGga, FixTime, Latitude, Longitude, Quality, NumberOfSatellites, Hdop, Altitude, AltitudeUnits,
              HeightOfGeoid, HeightOfGeoidUnits, TimeSinceLastDgpsUpdate, DgpsStationId)
PLOM_DESCRIBE(GnssGsa, GpsMode, FixMode, SVs, Pdop, Hdop, Vdop)
PLOM_DESCRIBE(GnssGst, FixTime, Rms, SemiMajorError, SemiMinorError, ErrorOrientation, SigmaLatitudeError,
              SigmaLongitudeError, SigmaHeightError)
PLOM_DESCRIBE(GnssVtg, TrueTrackDegrees, MagneticTrackDegrees, GroundSpeedKnots, GroundSpeedKilometersPerHour)
PLOM_DESCRIBE(GnssMetaInfo, IsValid, HorizontalAccuracy, VerticalAccuracy, Hrms, Vrms, ThreeDrms, Gga, Gsa, Gst, Vtg,
              ProviderName, RawData, IsEstimatedAccuracy, IsTrusted)

struct SharedFix {
  double Latitude = 0;
  double Longitude = 0;
  std::optional<double> Altitude;
  GnssMetaInfo MetaInfo;
};
PLOM_DESCRIBE(SharedFix, Latitude, Longitude, Altitude, MetaInfo)

struct SharedFixMessage {
  plom::MessageType MessageType = plom::MessageType::GnssData;
  SharedFix GnssData;
};
PLOM_DESCRIBE(SharedFixMessage, MessageType, GnssData)

struct SharedAntennaMessage {
  plom::AntennaPositionOffset AntennaPositionOffset;
};
PLOM_DESCRIBE(SharedAntennaMessage, AntennaPositionOffset)

namespace {

// A member by its name in any case. Without it a fix would pass for one at 0, 0, or for a perfect one.
JsonValue Expect(const JsonValue& object, std::string_view name) {
  std::optional<JsonValue> found;
  object.ForEachMember([&](std::string_view member, const JsonValue& value) {
    if (EqualsIgnoreCase(member, name) && !value.IsNull()) found.emplace(value);
  });
  if (!found) throw JsonError("expected a value.", std::string(name));
  return *found;
}

}  // namespace

std::unique_ptr<IGnssMessage> ReadGnssMessage(const std::string& text) {
  const JsonDocument document(text);
  const JsonValue root = document.Root(), type = root.Required("MessageType");
  if (type.Kind() == JsonKind::Number && type.AsDouble() == 1) {
    auto antenna = std::make_unique<AntennaPositionOffsetMessage>();
    antenna->AntennaPositionOffset = root.As<SharedAntennaMessage>().AntennaPositionOffset;
    return antenna;
  }
  if (type.Kind() != JsonKind::Number || type.AsDouble() != 0)
    throw std::invalid_argument("Unsupported type of message " + type.Json());
  const JsonValue fix = Expect(root, "GnssData"), meta = Expect(fix, "MetaInfo");
  for (const char* name : {"Latitude", "Longitude"}) Expect(fix, name);
  for (const char* name : {"Gga", "Gsa", "Gst", "Vtg", "ProviderName", "RawData"}) Expect(meta, name);
  SharedFix read;
  read.MetaInfo.HorizontalAccuracy = GnssData::PRECISION_LIMIT;  // unless it tells one
  ReadJson(fix, read);
  GeoCoordinate{read.Latitude, read.Longitude};  // refuses what is no place on earth
  if (!(read.MetaInfo.HorizontalAccuracy >= 0)) read.MetaInfo.HorizontalAccuracy = GnssData::PRECISION_LIMIT;
  for (auto* accuracy :
       {&read.MetaInfo.VerticalAccuracy, &read.MetaInfo.Hrms, &read.MetaInfo.Vrms, &read.MetaInfo.ThreeDrms})
    if (*accuracy && !(**accuracy >= 0)) accuracy->reset();
  auto message = std::make_unique<GnssDataMessage>();
  message->GnssData = {read.Latitude, read.Longitude, read.Altitude, std::move(read.MetaInfo)};
  return message;
}

std::string WriteGnssMessage(const GnssData& fix) {
  SharedFixMessage message;
  message.GnssData = {fix.Latitude, fix.Longitude, fix.Altitude, fix.MetaInfo};
  return ToJson(message);
}

}  // namespace plom
