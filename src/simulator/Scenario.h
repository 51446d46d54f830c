// A site, a true walk over it, and what the phone's sensors make of it.
//
// clang-format off
//   site 51.50070 -0.12460 46.0        latitude, longitude, metres above the ellipsoid
//   slope 0.006 -0.004                 how much the ground rises for each metre east and north
//   hill 3 95 70 3.4                   east and north of its top, radius, height; a hollow has a negative one
//   house -12 8 10 9 6                 east and north of its south-west corner, width, depth, height
//   table 4 2 1.2 0.8 0.75             the same of a table
//   hedge 7 50 0.8 9 1                 the same of a hedge: tracking finds nothing below its top
//   trench 9 -3.3 3 1.6 1.6 1.2 0.3    the same, down into the ground; then depth and diameter of the pipe laid bare
//   daylight 0.2                       how bright the street is, 1 at noon
//   kerb -30 3 60 0.3                  east and north of its south-west corner, length, width
//   walk 0 0 0 90                      seconds, east, north, heading; then pitch and roll, if not held level
//   hand 4 0.5 25                      leans by so many degrees, trembles by so many; seconds between looks at the feet
//   ar-drift 0.01 0.1 0.002            metres sideways, degrees, and metres up for each metre walked
//   floors 0.03                        the ground is found only where the phone looks, uneven by so many metres
//   screen 540 1140 1.5                width and height in pixels, upright; then the density, 1 at 160 dots per inch
// clang-format on
//
// Other sensors add commands of their own; each reads its lines through Lines().
#pragma once

#include <filesystem>
#include <string_view>
#include <vector>

#include "LineFile.h"

namespace plom {

class Scenario {
 public:
  Scenario() = default;  // an empty site where the phone stands still
  // FileLineError for an unknown command.
  explicit Scenario(const std::filesystem::path& path);

  std::vector<FileLine> Lines(std::string_view command) const;
  // The last line of a command that should stand there once, or none.
  const FileLine* Line(std::string_view command) const;

 private:
  std::vector<FileLine> _lines;
};

}  // namespace plom
