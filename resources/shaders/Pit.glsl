// Where the pit is that the user looks into. It reaches from its position down.
uniform vec4 PitViewPosition;
uniform float PitViewRadius;  // 0: there is none
uniform float PitViewHeight;
uniform float CylinderHeightOffset;  // 0: only its opening leads into it. Else it is seen through the ground before it,
                                     // and shows what stands above it, up to this share of its height

// Whether the sight past this place leads into the pit.
bool LooksIntoPit() {
  vec3 sight = worldPosition - CameraPosition.xyz;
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

// Whether this place under the ground is hidden, as everything is there that does not lie in the pit.
bool IsHiddenByGround() {
  if (PitViewRadius <= 0.0) return false;
  return distance(worldPosition.xz, PitViewPosition.xz) > PitViewRadius || !LooksIntoPit();
}

// Whether this place lies well below the ground, where it is hidden.
bool IsBuriedOutOfSight() {
  const float UNDERGROUND = 0.1;  // metres
  return worldPosition.y < PitViewPosition.y - UNDERGROUND && IsHiddenByGround();
}
