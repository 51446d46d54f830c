// Parses single NMEA 0183 sentences: GGA, GSA, GST and VTG of any talker.
#pragma once

#include <string_view>
#include <variant>

#include "GnssMetaInfo.h"

namespace plom {

struct NmeaSentence {
  std::string Type;  // talker and sentence, for example "GNGGA"
  // The values of a GGA, GSA, GST or VTG sentence, std::monostate for other types. An empty number becomes NaN in a
  // floating-point member, and 0 in an integer.
  std::variant<std::monostate, GnssGga, GnssGsa, GnssGst, GnssVtg> Record;
  bool HasChecksum = false;
};

// Ignores spaces and line ends around the sentence. Throws std::invalid_argument if the sentence is invalid: without
// "$", with a wrong checksum, too short, or with an invalid number.
NmeaSentence ParseNmea(std::string_view text);

}  // namespace plom
