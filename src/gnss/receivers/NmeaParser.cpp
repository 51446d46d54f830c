/*
 * Parses one NMEA sentence into a GGA, GSA, GST or VTG record. ParseNmea() trims the text,
 * ExtractBody() verifies the checksum and cuts out the body, Fields splits it at the commas, and
 * the function for the sentence's kind reads its fields by number. Empty fields are allowed and
 * become NaN, 0 or an empty optional, while malformed ones throw std::invalid_argument. Fields
 * holds views into the caller's text, so the record copies the texts it keeps.
 */
#include "NmeaParser.h"

#include <array>
#include <charconv>
#include <cmath>
#include <stdexcept>

#include "Text.h"
#include "TimeOfDay.h"

namespace plom {
namespace {

[[noreturn]] void ThrowInvalidSentence(const char* problem) { throw std::invalid_argument(problem); }

// The fields of a sentence. Field 0 is the type, the others have the numbers of the NMEA standard.
class Fields {
 public:
  explicit Fields(std::string_view body) {
    // Empty fields keep their place: "GPVTG,,T" gives "GPVTG", "" and "T". The array's size is the
    // limit, and fields after the 24th are dropped.
    while (_fieldCount < _fields.size()) {
      const auto comma = body.find(',');
      _fields[_fieldCount++] = body.substr(0, comma);
      if (comma == std::string_view::npos) break;
      body.remove_prefix(comma + 1);
    }
  }

  // Throws if no field follows the field with this index: a number at the end of the text may be cut off.
  void RequireFieldAfter(std::size_t index) const {
    // For index 11, fields 0 to 12 must exist, so a count of 12 throws and 13 passes.
    if (_fieldCount <= index + 1) ThrowInvalidSentence("The sentence is too short.");
  }

  // A field that the sentence lacks is an empty view, so the readers below treat missing and empty
  // fields alike. The index must be below the array's size.
  std::string_view Text(std::size_t index) const { return _fields[index]; }
  double ReadNumber(std::size_t index) const {
    // NaN keeps a missing value apart from a real 0.
    if (Text(index).empty()) return std::nan("");
    const auto number = ParseDouble(Text(index));
    if (!number) ThrowInvalidSentence("The sentence has an invalid number.");
    return *number;
  }
  int ReadInteger(std::size_t index) const {
    if (Text(index).empty()) return 0;
    const auto number = ParseInteger(Text(index));
    // The parsed number may be wider than int, so the range is checked before the cast.
    if (!number || !std::in_range<int>(*number)) ThrowInvalidSentence("The sentence has an invalid integer.");
    return static_cast<int>(*number);
  }
  std::optional<Duration> ReadTime(std::size_t index) const {
    if (Text(index).empty()) return {};
    const auto time = ParseTimeOfDay(Text(index));
    if (!time) ThrowInvalidSentence("The sentence has an invalid time.");
    return time;
  }
  std::optional<Duration> ReadSeconds(std::size_t index) const {
    const double seconds = ReadNumber(index);
    return std::isfinite(seconds) ? std::optional(SecondsToDuration(seconds)) : std::nullopt;
  }
  // Converts "4807.038" and "N" (48 degrees, 7.038 minutes north) to degrees.
  double ReadDegrees(std::size_t index, char positiveLetter, char negativeLetter) const {
    constexpr double DEGREES_FACTOR = 100, MINUTES_PER_DEGREE = 60;
    const double degreesAndMinutes = ReadNumber(index);
    // An empty coordinate returns before the checks below, so its hemisphere may be empty as well.
    if (std::isnan(degreesAndMinutes)) return degreesAndMinutes;
    // For 4807.038, the floor of 48.07038 gives 48 degrees, and 4807.038 - 4800 leaves 7.038
    // minutes. The result is 48 + 7.038 / 60 = 48.1173, or -48.1173 for the negative letter.
    const double degrees = std::floor(degreesAndMinutes / DEGREES_FACTOR);
    const double minutes = degreesAndMinutes - degrees * DEGREES_FACTOR;
    const std::string_view hemisphere = Text(index + 1);
    // The sign comes from the letter alone, so a negative number is refused. So is 4875, whose 75
    // minutes exceed a degree.
    if (degreesAndMinutes < 0 || minutes >= MINUTES_PER_DEGREE || hemisphere.size() != 1 ||
        (hemisphere[0] != positiveLetter && hemisphere[0] != negativeLetter))
      ThrowInvalidSentence("The sentence has an invalid coordinate.");
    return (hemisphere[0] == positiveLetter ? 1 : -1) * (degrees + minutes / MINUTES_PER_DEGREE);
  }

 private:
  std::array<std::string_view, 24> _fields;
  std::size_t _fieldCount = 0;
};

GnssGga ReadGga(const Fields& fields) {
  // Field 11 is the last one that must be complete. Fields 13 and 14 may be missing, which gives
  // an empty time and station 0.
  fields.RequireFieldAfter(11);
  return {.FixTime = fields.ReadTime(1),
          .Latitude = fields.ReadDegrees(2, 'N', 'S'),
          .Longitude = fields.ReadDegrees(4, 'E', 'W'),
          .Quality = static_cast<GnssFixQuality>(fields.ReadInteger(6)),
          .NumberOfSatellites = fields.ReadInteger(7),
          .Hdop = fields.ReadNumber(8),
          .Altitude = fields.ReadNumber(9),
          .AltitudeUnits = std::string(fields.Text(10)),
          .HeightOfGeoid = fields.ReadNumber(11),
          .HeightOfGeoidUnits = std::string(fields.Text(12)),
          .TimeSinceLastDgpsUpdate = fields.ReadSeconds(13),
          .DgpsStationId = fields.ReadInteger(14)};
}

GnssGsa ReadGsa(const Fields& fields) {
  constexpr std::size_t FIRST_SATELLITE_FIELD = 3, SATELLITE_FIELDS_END = 15;
  fields.RequireFieldAfter(16);
  GnssGsa gsa;
  if (fields.Text(1) == "A") gsa.GpsMode = GnssModeSelection::Auto;
  if (fields.Text(1) == "M") gsa.GpsMode = GnssModeSelection::Manual;
  // Without this check, an empty field would become 0, which is no member of GnssFixMode. As it
  // is, the mode stays Undefined.
  if (!fields.Text(2).empty()) gsa.FixMode = static_cast<GnssFixMode>(fields.ReadInteger(2));
  // Fields 3 to 14 are twelve places for satellites. Unused places are empty and skipped,
  // otherwise SVs would contain zeros.
  for (std::size_t i = FIRST_SATELLITE_FIELD; i < SATELLITE_FIELDS_END; ++i)
    if (!fields.Text(i).empty()) gsa.SVs.push_back(fields.ReadInteger(i));
  gsa.Pdop = fields.ReadNumber(15);
  gsa.Hdop = fields.ReadNumber(16);
  gsa.Vdop = fields.ReadNumber(17);
  return gsa;
}

GnssGst ReadGst(const Fields& fields) {
  fields.RequireFieldAfter(7);
  // The values are assigned by position, so their order must match the members of GnssGst.
  return {fields.ReadTime(1),   fields.ReadNumber(2), fields.ReadNumber(3), fields.ReadNumber(4),
          fields.ReadNumber(5), fields.ReadNumber(6), fields.ReadNumber(7), fields.ReadNumber(8)};
}

GnssVtg ReadVtg(const Fields& fields) {
  fields.RequireFieldAfter(7);
  // The even fields between these numbers hold unit letters and are skipped.
  return {fields.ReadNumber(1), fields.ReadNumber(3), fields.ReadNumber(5), fields.ReadNumber(7)};
}

// Returns the text between "$" and "*". Throws if the checksum after "*" is wrong. A sentence without "*" has no
// checksum.
std::string_view ExtractBody(std::string_view text, bool& hasChecksum) {
  const auto starIndex = text.find('*');
  hasChecksum = starIndex != std::string_view::npos;
  // The text must start with "$", which ParseNmea() ensures. In "$AB*03" the star has index 3, so
  // 2 characters are taken from index 1: "AB".
  const std::string_view body = text.substr(1, hasChecksum ? starIndex - 1 : starIndex);
  if (!hasChecksum) return body;
  const std::string_view checksumDigits = text.substr(starIndex + 1);
  unsigned expectedChecksum = 0;
  const auto [end, error] =
      std::from_chars(checksumDigits.data(), checksumDigits.data() + checksumDigits.size(), expectedChecksum, 16);
  unsigned actualChecksum = 0;
  // The checksum is the XOR of the body's characters: for "AB", 0x41 ^ 0x42 = 0x03.
  for (const char c : body) actualChecksum ^= static_cast<unsigned char>(c);
  // The hexadecimal number must fill the rest of the text, so "*" with nothing or with extra
  // characters after it is refused. ParseNmea() has already trimmed a line break.
  if (error != std::errc() || end != checksumDigits.data() + checksumDigits.size() ||
      expectedChecksum != actualChecksum)
    ThrowInvalidSentence("The sentence's checksum is wrong.");
  return body;
}

}  // namespace

NmeaSentence ParseNmea(std::string_view text) {
  constexpr std::size_t TYPE_LENGTH = 5;
  text = Trim(text);
  if (text.empty()) ThrowInvalidSentence("The sentence is empty.");
  if (text.front() != '$') ThrowInvalidSentence("The sentence does not start with \"$\".");
  NmeaSentence sentence;
  const Fields fields(ExtractBody(text, sentence.HasChecksum));
  sentence.Type = fields.Text(0);
  // A type of another length is no error: the caller gets it without a record. The check also
  // guarantees that the substr() below is within range.
  if (sentence.Type.size() != TYPE_LENGTH) return sentence;
  // Skips the two letters of the talker, so "GPGGA" and "GNGGA" are both read as GGA.
  const std::string_view sentenceKind = fields.Text(0).substr(2);
  if (EqualsIgnoreCase(sentenceKind, "GGA"))
    sentence.Record = ReadGga(fields);
  else if (EqualsIgnoreCase(sentenceKind, "GSA"))
    sentence.Record = ReadGsa(fields);
  else if (EqualsIgnoreCase(sentenceKind, "GST"))
    sentence.Record = ReadGst(fields);
  else if (EqualsIgnoreCase(sentenceKind, "VTG"))
    sentence.Record = ReadVtg(fields);
  // Other kinds with five letters, such as "GPRMC", arrive here with no record assigned, though
  // their checksum has been verified if they had one.
  return sentence;
}

}  // namespace plom
