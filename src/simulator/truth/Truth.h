// Compares what the scene shows with the simulated street.
#pragma once

#include <vector>

#include "PlacemarkData.h"
#include "Script.h"

namespace plom {

// Converts positions between the true street and the scene's world. At the converted position, an object is drawn
// exactly where the camera image shows it.
class TrueSceneTransform {
 public:
  explicit TrueSceneTransform(const SimulatedWalk& walk);

  // Positions in the street are metres east, above the site's origin, and north.
  Vector3 WorldPositionOf(const Vector3& position) const;
  Vector3 StreetPositionOf(const Vector3& world) const {
    return _trueCameraPosition + ToStreetVector(world - _cameraPosition);
  }
  // Converts a vector from the scene's world to metres east, up and north.
  Vector3 ToStreetVector(const Vector3& vector) const { return glm::inverse(_rotationToWorld) * vector; }
  // Returns how far the scene is rotated relative to the street, in degrees clockwise from above.
  float SceneHeadingError() const;
  // Returns the largest heading error of the letters N, E, S and W round the user.
  float CompassLetterError() const;

 private:
  Vector3 _cameraPosition, _trueCameraPosition;
  Quaternion _rotationToWorld;
};

struct Misplacement {
  std::string Name;                     // of the record
  Vector3 Error{0};                     // metres from the right position: east, up, north
  bool IsHeightAboveEllipsoid = false;  // true: the right height is above the ellipsoid; false: above the ground

  float ErrorMetres() const { return glm::length(Error); }
  std::string Text() const;
};

// Returns the errors of everything that is drawn within 10 m of the user, also of labels. Lines and areas are compared
// at each metre of their outline. The right heights are in the demo site's description, except for objects that the
// user has created.
std::vector<Misplacement> MeasureMisplacements(const SimulatedWalk& walk);

// Checks objects within 10 m of the user: their shown depth, and whether they count as underground. Returns a
// description of the first clear error, or an empty text.
std::string FindWrongObjectInfo(const SimulatedWalk& walk);

// Returns the position in a point's record: metres east, above the site's origin, and north.
Vector3 RecordedPosition(const SimulatedWalk& walk, const PlacemarkBaseDataViewModel& point);

// expect-truth METRES: fails if an object is drawn farther from its true position than this, and if nothing is drawn
// near the user.
ScriptCommand ExpectTruthCommand();

// expect-depth "name" METRES: compares what the display shows about the object under the cursor, with a tolerance of
// 0.1 m. The depth of objects above the ground is negative.
ScriptCommand ExpectDepthCommand();

}  // namespace plom
