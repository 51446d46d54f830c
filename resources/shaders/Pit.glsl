// Where the pit is that the user looks into. It reaches from its position down.
uniform vec4 PitViewPosition;
uniform float PitViewRadius;  // 0: there is none
uniform float PitViewHeight;
uniform float CylinderHeightOffset;  // 0: only its opening leads into it. Else it is seen through the ground before it,
                                     // and shows what stands above it, up to this share of its height

// Whether the sight past a place leads into the pit.
bool LooksIntoPit(vec3 place) {
  vec3 sight = place - CameraPosition.xyz;
  vec2 toPit = PitViewPosition.xz - CameraPosition.xz;
  float stretch = max(dot(sight.xz, sight.xz), 1e-6);
  float nearest = dot(toPit, sight.xz) / stretch;  // in lengths of the sight
  vec2 miss = toPit - nearest * sight.xz;
  float inside = PitViewRadius * PitViewRadius - dot(miss, miss);
  float halfWay = sqrt(max(inside, 0.0) / stretch);
  if (inside <= 0.0 || nearest + halfWay <= 0.0) return false;
  vec2 heights = CameraPosition.y - PitViewPosition.y + sight.y * vec2(max(nearest - halfWay, 0.0), nearest + halfWay);
  return heights.y < 0.0 && heights.x > (CylinderHeightOffset == 0.0 ? 0.0 : -PitViewHeight);
}

bool LooksIntoPit() { return LooksIntoPit(worldPosition); }

// Whether a place under the ground is hidden, as everything is there that does not lie in the pit.
bool IsHiddenByGround(vec3 place) {
  if (PitViewRadius <= 0.0) return false;
  return distance(place.xz, PitViewPosition.xz) > PitViewRadius || !LooksIntoPit(place);
}
bool IsHiddenByGround() { return IsHiddenByGround(worldPosition); }

// Whether this place lies well below the ground, where it is hidden.
bool IsBuriedOutOfSight() {
  const float UNDERGROUND = 0.1;  // metres
  return worldPosition.y < PitViewPosition.y - UNDERGROUND && IsHiddenByGround();
}
