// The virtual pit in the ground.
uniform vec4 PitViewPosition;  // centre of the pit's opening
uniform float PitViewRadius;   // metres; 0: no pit is open
uniform float PitViewHeight;   // depth of the pit in metres
// If 0, the user sees the pit only through its opening. Otherwise, the pit is also visible through the ground in front
// of it. Objects above the pit are then visible up to this height, as a multiple of the pit's depth.
uniform float CylinderHeightOffset;

// Returns true if the line of sight through this position leads into the pit.
bool LooksIntoPit(vec3 position) {
  vec3 viewRay = position - CameraPosition.xyz;
  vec2 toPit = PitViewPosition.xz - CameraPosition.xz;
  float squaredRayLength = max(dot(viewRay.xz, viewRay.xz), 1e-6);
  // On the line of sight, nearestRatio * viewRay is the point nearest to the pit's axis.
  float nearestRatio = dot(toPit, viewRay.xz) / squaredRayLength;
  vec2 offsetFromRay = toPit - nearestRatio * viewRay.xz;
  float squaredHalfChord = PitViewRadius * PitViewRadius - dot(offsetFromRay, offsetFromRay);
  float halfChordRatio = sqrt(max(squaredHalfChord, 0.0) / squaredRayLength);
  if (squaredHalfChord <= 0.0 || nearestRatio + halfChordRatio <= 0.0) return false;
  // Heights above the opening where the ray enters and leaves the pit's cylinder.
  vec2 heights = CameraPosition.y - PitViewPosition.y +
                 viewRay.y * vec2(max(nearestRatio - halfChordRatio, 0.0), nearestRatio + halfChordRatio);
  return heights.y < 0.0 && heights.x > (CylinderHeightOffset == 0.0 ? 0.0 : -PitViewHeight);
}

bool LooksIntoPit() { return LooksIntoPit(worldPosition); }

// Returns true if a pit is open and this position is not visible in it. Call it only for positions below the ground.
bool IsHiddenByGround(vec3 position) {
  if (PitViewRadius <= 0.0) return false;
  return distance(position.xz, PitViewPosition.xz) > PitViewRadius || !LooksIntoPit(position);
}
bool IsHiddenByGround() { return IsHiddenByGround(worldPosition); }

// Returns true if this position is below the ground, and a pit is open in which it is not visible.
bool IsHiddenUnderground() {
  const float MIN_DEPTH = 0.1;  // metres
  return worldPosition.y < PitViewPosition.y - MIN_DEPTH && IsHiddenByGround();
}
