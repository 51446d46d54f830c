// Reads a scenario: a site, the user's true walk, and the errors of the phone's sensors.
//
// clang-format off
//   site 51.50070 -0.12460 46.0        latitude, longitude, metres above the ellipsoid
//   slope 0.006 -0.004                 metres that the ground rises for each metre east and north
//   hill 3 95 70 3.4                   east and north of its top, radius, height. A hollow has a negative height
//   house -12 8 10 9 6                 east and north of its south-west corner, size to the east and north, height
//   table 4 2 1.2 0.8 0.75             the same numbers as for a house
//   hedge 7 50 0.8 9 1                 the same numbers. A ray from the phone ends at the top of a hedge
//   trench 9 -3.3 3 1.6 1.6 1.2 0.3    the same, but a depth, not a height. Then the depth and diameter of an open pipe
//   daylight 0.2                       brightness of the street, 1 at noon
//   kerb -30 3 60 0.3                  east and north of its south-west corner, length, width
//   walk 0 0 0 90                      seconds, east, north, heading. Optional: pitch and roll
//   hand 4 0.5 25                      degrees of tilt and trembling, then seconds between the user's looks at the feet
//   ar-drift 0.01 0.1 0.002            metres to the side, degrees, and metres up, for each metre walked
//   floors 0.03                        ground is found only where the phone looks, with height errors of up to 3 cm
//   screen 540 1140 1.5                width and height in pixels in portrait, then the density, 1 at 160 dots per inch
// clang-format on
//
// SimulatedPositioning.h describes the commands of position sensors.
#pragma once

#include <filesystem>
#include <string_view>
#include <vector>

#include "LineFile.h"

namespace plom {

class Scenario {
 public:
  Scenario() = default;  // an empty site, where the phone does not move
  // Throws FileLineError for an unknown command.
  explicit Scenario(const std::filesystem::path& path);

  std::vector<FileLine> FindLines(std::string_view command) const;
  // Returns the last line with this command, or null.
  const FileLine* FindLastLine(std::string_view command) const;

 private:
  std::vector<FileLine> _lines;
};

}  // namespace plom
