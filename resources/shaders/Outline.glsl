//@ queue 2950
//@ cull front
//@ vertex
// The shape again, a little larger and seen from behind: what stands out is the outline.
uniform float _OutlineWidth;
void main() {
  PlaceVertex();
  float width = _OutlineWidth > 0.0 ? _OutlineWidth : 3.0;
  vec4 ahead = ViewProjection * vec4(worldPosition + normalize(worldNormal) * 0.01, 1.0);
  vec2 direction = ahead.xy / ahead.w - gl_Position.xy / gl_Position.w;
  if (length(direction) > 0.0) gl_Position.xy += normalize(direction) * width * 2.0 / ScreenPixels.xy * gl_Position.w;
}
//@ fragment
void main() { colour = tint; }
