// The virtual pit in the ground. Its position is the centre of its opening.
uniform vec4 PitViewPosition;
uniform float PitViewRadius;  // metres; 0: no pit is open
uniform float PitViewHeight;  // depth of the pit in metres
// 0: the user sees into the pit only through its opening. Otherwise the pit is also visible through the ground in front
// of it, together with objects above it, up to this part of its depth.
uniform float CylinderHeightOffset;

// Returns true if the line of sight through this position leads into the pit.
bool LooksIntoPit(vec3 place) {
  vec3 sight = place - CameraPosition.xyz;
  vec2 toPit = PitViewPosition.xz - CameraPosition.xz;
  float stretch = max(dot(sight.xz, sight.xz), 1e-6);
  float nearest = dot(toPit, sight.xz) / stretch;  // as a multiple of `sight`
  vec2 miss = toPit - nearest * sight.xz;
  float inside = PitViewRadius * PitViewRadius - dot(miss, miss);
  float halfWay = sqrt(max(inside, 0.0) / stretch);
  if (inside <= 0.0 || nearest + halfWay <= 0.0) return false;
  vec2 heights = CameraPosition.y - PitViewPosition.y + sight.y * vec2(max(nearest - halfWay, 0.0), nearest + halfWay);
  return heights.y < 0.0 && heights.x > (CylinderHeightOffset == 0.0 ? 0.0 : -PitViewHeight);
}

bool LooksIntoPit() { return LooksIntoPit(worldPosition); }

// For positions below the ground: returns true if a pit is open and the position is not visible in it.
bool IsHiddenByGround(vec3 place) {
  if (PitViewRadius <= 0.0) return false;
  return distance(place.xz, PitViewPosition.xz) > PitViewRadius || !LooksIntoPit(place);
}
bool IsHiddenByGround() { return IsHiddenByGround(worldPosition); }

// Returns true if this position is below the ground, and a pit is open in which it is not visible.
bool IsBuriedOutOfSight() {
  const float UNDERGROUND = 0.1;  // metres
  return worldPosition.y < PitViewPosition.y - UNDERGROUND && IsHiddenByGround();
}
