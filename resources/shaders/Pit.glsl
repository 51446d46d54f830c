// Where the pit is that the user looks into.
uniform vec4 PitViewPosition;
uniform float PitViewRadius;
uniform float PitViewHeight;
uniform float CylinderHeightOffset;  // share of the height that stands above the pit's position; 0 for an open pit

float PitTop() { return PitViewPosition.y + PitViewHeight * CylinderHeightOffset; }

// Whether this place is seen from above through the pit's opening.
bool IsSeenThroughOpening() {
  float top = PitTop();
  if (CameraPosition.y <= top || worldPosition.y > top) return false;
  vec3 sight = worldPosition - CameraPosition.xyz;
  vec2 opening = CameraPosition.xz + sight.xz * (top - CameraPosition.y) / sight.y;
  return distance(opening, PitViewPosition.xz) <= PitViewRadius;
}
