//@ queue 3000
//@ blend on
//@ fade GlobalTransparency
//@ depth-write on
//@ include Placemark
//@ vertex
void main() { TransformVertex(); }
//@ fragment
// Draws the surface with dark edges. If a triangle has a right angle, its longest side gets no edge, because it is
// probably the diagonal of a rectangle.
const float LINE_PIXELS = 1.2;
// A side gets no edge if its square is at least this part of the sum of the other two squares.
const float RIGHT_ANGLE = 0.97;
void main() {
  colour = PlacemarkColour();
  vec3 coordinates = BarycentricCoordinates();
  vec3 right = dFdx(worldPosition), up = dFdy(worldPosition);
  vec3 rightChange = dFdx(coordinates), upChange = dFdy(coordinates);
  // The squared length of each side, times a factor that is the same for all three sides. The length of a side is
  // proportional to the gradient of the opposite corner's coordinate.
  vec3 squaredSides = rightChange * rightChange * dot(up, up) - 2.0 * rightChange * upChange * dot(right, up) +
                      upChange * upChange * dot(right, right);
  vec3 isEdge = vec3(lessThan(squaredSides, RIGHT_ANGLE * (squaredSides.yzx + squaredSides.zxy)));
  vec3 pixelsToSides = coordinates / max(sqrt(rightChange * rightChange + upChange * upChange), vec3(0.00001));
  vec3 lineOpacity = clamp(LINE_PIXELS + 0.5 - pixelsToSides, 0.0, 1.0) * isEdge;
  colour.rgb *= 1.0 - 0.75 * max(lineOpacity.x, max(lineOpacity.y, lineOpacity.z));
}
