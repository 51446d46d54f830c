//@ queue 3000
//@ blend on
//@ fade GlobalTransparency
//@ depth-write on
//@ include Placemark
//@ vertex
void main() { PlaceVertex(); }
//@ fragment
// Draws the surface with dark edges. The longest side of a right-angled triangle is no edge, but the diagonal of a
// rectangle.
const float LINE_PIXELS = 1.2;
const float RIGHT_ANGLE = 0.97;
void main() {
  colour = PlacemarkColour();
  vec3 corners = NearnessToCorners();
  vec3 right = dFdx(worldPosition), up = dFdy(worldPosition);
  vec3 rightShare = dFdx(corners), upShare = dFdy(corners);
  // The squared length of each side, except for a common factor: that of the gradient of the opposite corner's
  // coordinate.
  vec3 sides = rightShare * rightShare * dot(up, up) - 2.0 * rightShare * upShare * dot(right, up) +
               upShare * upShare * dot(right, right);
  vec3 isEdge = vec3(lessThan(sides, RIGHT_ANGLE * (sides.yzx + sides.zxy)));
  vec3 pixels = corners / max(sqrt(rightShare * rightShare + upShare * upShare), vec3(0.00001));
  vec3 lines = clamp(LINE_PIXELS + 0.5 - pixels, 0.0, 1.0) * isEdge;
  colour.rgb *= 1.0 - 0.75 * max(lines.x, max(lines.y, lines.z));
}
