//@ queue 2900
//@ default GlobalTransparency 1
//@ vertex
void main() { TransformVertex(); }
//@ fragment
// Draws the terrain near the user as a grid, with a line every metre. The grid fades out with the distance.
uniform float GlobalTransparency;
const float RADIUS = 10.0;  // metres
void main() {
  vec2 metresPerPixel = max(fwidth(worldPosition.xz), vec2(0.0001));
  vec2 pixelsToLine = (0.5 - abs(fract(worldPosition.xz) - 0.5)) / metresPerPixel;
  // Far away, where the lines are dense, they fade out.
  vec2 lineOpacity = clamp(1.5 - pixelsToLine, 0.0, 1.0) * clamp(1.0 - metresPerPixel * 4.0, 0.0, 1.0);
  float nearOpacity = 1.0 - smoothstep(RADIUS * 0.6, RADIUS, distance(worldPosition.xz, CameraPosition.xz));
  colour = vec4(tint.rgb, tint.a * max(lineOpacity.x, lineOpacity.y) * nearOpacity * GlobalTransparency);
}
