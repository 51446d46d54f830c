//@ queue 2900
//@ default GlobalTransparency 1
//@ vertex
void main() { PlaceVertex(); }
//@ fragment
// Draws the terrain near the user as a grid, with a line every metre. The grid fades out with the distance.
uniform float GlobalTransparency;
const float RADIUS = 10.0;
void main() {
  vec2 metresInPixel = max(fwidth(worldPosition.xz), vec2(0.0001));
  vec2 pixelsToLine = (0.5 - abs(fract(worldPosition.xz) - 0.5)) / metresInPixel;
  vec2 lines = clamp(1.5 - pixelsToLine, 0.0, 1.0) * clamp(1.0 - metresInPixel * 4.0, 0.0, 1.0);  // fades dense lines
  float near = 1.0 - smoothstep(RADIUS * 0.6, RADIUS, distance(worldPosition.xz, CameraPosition.xz));
  colour = vec4(tint.rgb, tint.a * max(lines.x, lines.y) * near * GlobalTransparency);
}
