//@ queue 3000
//@ cull off
//@ include Placemark
//@ vertex
void main() { PlaceVertex(); }
//@ fragment
// Draws a line along each edge of a triangle, where the coordinate of the opposite corner is 0.
const float LINE_PIXELS = 1.5;
const float FILL = 0.25;
void main() {
  vec3 toEdges = NearnessToCorners();
  vec3 pixels = toEdges / max(fwidth(toEdges), vec3(0.00001));
  float line = clamp(LINE_PIXELS + 0.5 - min(pixels.x, min(pixels.y, pixels.z)), 0.0, 1.0);
  colour = vec4(tint.rgb, tint.a * mix(FILL, 1.0, line) * Presence());
}
