// Reads single NMEA 0183 sentences: GGA, GSA, GST and VTG of any talker.
#pragma once

#include <string_view>
#include <variant>

#include "GnssMetaInfo.h"

namespace plom {

struct NmeaSentence {
  std::string Type;  // talker and sentence: "GNGGA"
  // Nothing for any other sentence. A number that was left empty is NaN, a whole number 0.
  std::variant<std::monostate, GnssGga, GnssGsa, GnssGst, GnssVtg> Record;
  bool HasChecksum = false;
};

// Blanks and line ends around the sentence are passed by. An std::invalid_argument for text that is none: without "$",
// with a wrong checksum, too short, or with something else where a number should stand.
NmeaSentence ParseNmea(std::string_view text);

}  // namespace plom
