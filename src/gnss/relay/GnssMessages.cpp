/*
 * Reads a relay's JSON messages into fixes and antenna offsets, and writes fixes as such messages.
 * ReadGnssMessage() chooses by the message type, checks that the needed members exist, fills a
 * SharedFix and replaces unusable accuracies before it builds the result. The structs here mirror
 * the layout of the JSON, and SharedFix serves both reading and writing.
 */
#include "GnssMessages.h"

#include "GeoCoordinate.h"
#include "Json.h"
#include "TimeOfDay.h"

namespace plom {

// The longest possible duration means "unknown".
template <>
struct JsonConverter<std::optional<Duration>> {
  static constexpr const char* UNKNOWN_DURATION = "10675199.02:48:05.4775807";
  // Null and any duration from the limit upwards become empty, so the text that Write() gives for
  // an empty value is read as empty again. Text that is not a duration throws.
  static std::optional<Duration> Read(const JsonValue& value) {
    if (value.IsNull()) return {};
    const std::string text = value.AsText();
    const auto duration = ParseDuration(text);
    if (!duration) throw JsonError("expected a span of time, not \"" + text + "\".");
    return duration < ParseDuration(UNKNOWN_DURATION) ? duration : std::nullopt;
  }
  static void Write(JsonWriter& writer, const std::optional<Duration>& duration) {
    // The view refers to a temporary string, which lives until Value() returns.
    writer.Value(std::string_view(duration ? DurationText(*duration) : UNKNOWN_DURATION));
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
  // The type needs its namespace here, because the member has the same name. The default lets
  // WriteGnssMessage() set only the fix.
  plom::MessageType MessageType = plom::MessageType::GnssData;
  SharedFix GnssData;
};
PLOM_DESCRIBE(SharedFixMessage, MessageType, GnssData)

struct SharedAntennaMessage {
  plom::AntennaPositionOffset AntennaPositionOffset;
};
PLOM_DESCRIBE(SharedAntennaMessage, AntennaPositionOffset)

namespace {

// Returns the member with this case-insensitive name. Throws if the member is missing: with default values, the fix
// would be at 0, 0.
JsonValue RequireMember(const JsonValue& object, std::string_view name) {
  std::optional<JsonValue> foundValue;
  object.ForEachMember([&](std::string_view member, const JsonValue& value) {
    // A null counts as missing. If several names differ only in case, the last one visited wins.
    if (EqualsIgnoreCase(member, name) && !value.IsNull()) foundValue.emplace(value);
  });
  if (!foundValue) throw JsonError("expected a value.", std::string(name));
  return *foundValue;
}

}  // namespace

std::unique_ptr<IGnssMessage> ReadGnssMessage(const std::string& text) {
  const JsonDocument document(text);
  const JsonValue root = document.Root(), messageType = root.RequiredMember("MessageType");
  // Type 1 is an antenna's offset and type 0 is a fix. Other numbers, and a type that is not a
  // number, such as the text "0", end in an exception.
  if (messageType.Kind() == JsonKind::Number && messageType.AsDouble() == 1) {
    auto antennaMessage = std::make_unique<AntennaPositionOffsetMessage>();
    antennaMessage->AntennaPositionOffset = root.As<SharedAntennaMessage>().AntennaPositionOffset;
    return antennaMessage;
  }
  if (messageType.Kind() != JsonKind::Number || messageType.AsDouble() != 0)
    throw std::invalid_argument("Unsupported type of message " + messageType.JsonText());
  const JsonValue fixJson = RequireMember(root, "GnssData"), metaInfoJson = RequireMember(fixJson, "MetaInfo");
  // These calls only check that the members are present, so their results are dropped. ReadJson()
  // reads the values below.
  for (const char* name : {"Latitude", "Longitude"}) RequireMember(fixJson, name);
  for (const char* name : {"Gga", "Gsa", "Gst", "Vtg", "ProviderName", "RawData"}) RequireMember(metaInfoJson, name);
  SharedFix sharedFix;
  sharedFix.MetaInfo.HorizontalAccuracy = GnssData::PRECISION_LIMIT;  // the default, if the message has no accuracy
  ReadJson(fixJson, sharedFix);
  GeoCoordinate{sharedFix.Latitude, sharedFix.Longitude};  // throws if the position is not on the Earth
  // The negated comparison also catches NaN, for which >= is false. For example, -1 and NaN become
  // the limit, while 0 and 2.5 stay.
  if (!(sharedFix.MetaInfo.HorizontalAccuracy >= 0)) sharedFix.MetaInfo.HorizontalAccuracy = GnssData::PRECISION_LIMIT;
  // These accuracies are optional, so a negative value or NaN becomes empty instead of the limit.
  for (auto* accuracy : {&sharedFix.MetaInfo.VerticalAccuracy, &sharedFix.MetaInfo.Hrms, &sharedFix.MetaInfo.Vrms,
                         &sharedFix.MetaInfo.ThreeDrms})
    if (*accuracy && !(**accuracy >= 0)) accuracy->reset();
  auto message = std::make_unique<GnssDataMessage>();
  message->GnssData = {sharedFix.Latitude, sharedFix.Longitude, sharedFix.Altitude, std::move(sharedFix.MetaInfo)};
  return message;
}

// The values are written as they are. Range checks are made only on reading.
std::string WriteGnssMessage(const GnssData& fix) {
  SharedFixMessage message;
  message.GnssData = {fix.Latitude, fix.Longitude, fix.Altitude, fix.MetaInfo};
  return ToJson(message);
}

}  // namespace plom
