//@ queue 3000
//@ cull off
//@ include Placemark
//@ vertex
void main() { TransformVertex(); }
//@ fragment
// Draws a line along each edge of a triangle, where the coordinate of the opposite corner is 0.
const float LINE_PIXELS = 1.5;
const float FILL_OPACITY = 0.25;
void main() {
  vec3 coordinates = BarycentricCoordinates();
  vec3 pixelsToEdges = coordinates / max(fwidth(coordinates), vec3(0.00001));
  float lineOpacity = clamp(LINE_PIXELS + 0.5 - min(pixelsToEdges.x, min(pixelsToEdges.y, pixelsToEdges.z)), 0.0, 1.0);
  colour = vec4(tint.rgb, tint.a * mix(FILL_OPACITY, 1.0, lineOpacity) * OpacityAfterClipping());
}
