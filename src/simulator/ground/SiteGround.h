// The height of a site's ground. The simulated phone uses it, and also the demo organisation's terrain and records.
// Lines of a scenario:
//
//   slope 0.006 -0.004    metres that the ground rises for each metre east and north
//   hill 3 95 70 3.4      east and north of its top, radius, height. A hollow has a negative height
#pragma once

#include <vector>

#include "LineFile.h"

namespace plom {

class SiteGround {
 public:
  static constexpr const char* COMMANDS[]{"slope", "hill"};

  struct Hill {
    double East, North, Radius, Height;
  };

  // Ignores lines with other commands.
  void Read(const FileLine& line);
  // Returns metres above the site's origin, for a position in metres east and north of it.
  double HeightAt(double east, double north) const { return SlopeHeightAt(east, north) + HillHeightAt(east, north); }
  double HillHeightAt(double east, double north) const;  // metres above the slope; negative in a hollow

  double SlopeEast() const { return _slopeEast; }
  double SlopeNorth() const { return _slopeNorth; }
  const std::vector<Hill>& Hills() const { return _hills; }

 private:
  double SlopeHeightAt(double east, double north) const;

  double _slopeEast = 0, _slopeNorth = 0;
  std::vector<Hill> _hills;
};

}  // namespace plom
