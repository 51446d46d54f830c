//@ queue 3000
//@ blend on
//@ fade GlobalTransparency
//@ depth-write on
//@ include Placemark
//@ vertex
void main() { PlaceVertex(); }
//@ fragment
// The surface with its edges drawn. Of a triangle with a right angle the longest side is the diagonal of a rectangle,
// and no edge.
const float LINE_PIXELS = 1.2;
const float RIGHT_ANGLE = 0.97;
void main() {
  colour = PlacemarkColour();
  vec3 corners = NearnessToCorners();
  vec3 right = dFdx(worldPosition), up = dFdy(worldPosition);
  vec3 rightShare = dFdx(corners), upShare = dFdy(corners);
  // The square of a side is that of its corner's slope, but for a factor that all three have in common.
  vec3 sides = rightShare * rightShare * dot(up, up) - 2.0 * rightShare * upShare * dot(right, up) +
               upShare * upShare * dot(right, right);
  vec3 isEdge = vec3(lessThan(sides, RIGHT_ANGLE * (sides.yzx + sides.zxy)));
  vec3 pixels = corners / max(sqrt(rightShare * rightShare + upShare * upShare), vec3(0.00001));
  vec3 lines = clamp(LINE_PIXELS + 0.5 - pixels, 0.0, 1.0) * isEdge;
  colour.rgb *= 1.0 - 0.75 * max(lines.x, max(lines.y, lines.z));
}
