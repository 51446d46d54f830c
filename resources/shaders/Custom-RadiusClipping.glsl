//@ queue 2900
//@ vertex
void main() { PlaceVertex(); tint *= VertexTint; }
//@ fragment
// The terrain's grid near the user: one line a metre, fading out.
const float RADIUS = 10.0;
void main() {
  vec2 toLine = abs(fract(worldPosition.xz - 0.5) - 0.5) / max(fwidth(worldPosition.xz), vec2(0.0001));
  float line = 1.0 - min(min(toLine.x, toLine.y), 1.0);
  float near = 1.0 - smoothstep(RADIUS * 0.6, RADIUS, distance(worldPosition.xz, CameraPosition.xz));
  if (line * near < 0.01) discard;
  colour = vec4(tint.rgb, tint.a * line * near);
}
