// Whether what the scene shows stands where the eye must see it in truth.
#pragma once

#include <vector>

#include "PlacemarkData.h"
#include "Script.h"

namespace plom {

// The true street before the eye, in the scene's world coordinates: what the scene shows must stand there.
class TrueSceneTransform {
 public:
  explicit TrueSceneTransform(const SimulatedWalk& walk);

  // A place of the street: metres east, above the site's origin, and north.
  Vector3 WorldOf(const Vector3& place) const;
  Vector3 PlaceOf(const Vector3& world) const { return _trueEye + ToStreet(world - _eye); }
  // A way in the scene, in metres to the true east, up and north.
  Vector3 ToStreet(const Vector3& way) const { return glm::inverse(_toWorld) * way; }
  // How far the scene is turned against the street, clockwise from above.
  float SceneHeadingError() const;
  // The same for the letters N, E, S and W, as the user sees them: the worst of them.
  float CompassLetterError() const;

 private:
  Vector3 _eye, _trueEye;
  Quaternion _toWorld;
};

struct Misplacement {
  std::string Name;               // of the record
  Vector3 Off{0};                 // metres from where it must be seen: east, up, north
  bool IsAboveEllipsoid = false;  // its height is not measured from the ground

  float Metres() const { return glm::length(Off); }
  std::string Text() const;
};

// How far off all is that is drawn within 10 m of the user, with its labels; lines and areas have a place for each
// metre of their outline. How high it must be seen stands in the demo site's description, not on record.
std::vector<Misplacement> CompareWithTruth(const SimulatedWalk& walk);

// What is said of things within 10 m of the user and is clearly wrong, or nothing: that they lie in the ground, by
// which they are hidden or shown, and how deep they reach.
std::string FindWrongStatement(const SimulatedWalk& walk);

// Where a point is on record: metres east, above the site's origin, and north.
Vector3 RecordedPlace(const SimulatedWalk& walk, const PlacemarkBaseDataViewModel& point);

// expect-truth METRES: fails with the placemark that stands worst, also when there is none.
ScriptCommand ExpectTruth();

// expect-depth "name" METRES: what the display tells of the thing under the cursor, to 0.1 m. What stands above the
// ground has a negative depth.
ScriptCommand ExpectDepth();

}  // namespace plom
