//@ queue 3000
//@ cull off
//@ depth-test off
//@ vertex
void main() { PlaceVertex(); tint *= VertexTint; }
//@ fragment
// Leaves rectangles of the screen free: x, y, width and height in pixels, one to four of them.
uniform sampler2D _MainTex;
uniform vec4 _ClipOne;
uniform vec4 _ClipTwo;
uniform vec4 _ClipThree;
uniform vec4 _ClipFour;
bool IsInside(vec4 area) {
  vec2 place = gl_FragCoord.xy - area.xy;
  return place.x > 0.0 && place.y > 0.0 && place.x < area.z && place.y < area.w;
}
void main() {
#if defined(CLIP_ONE) || defined(CLIP_TWO) || defined(CLIP_THREE) || defined(CLIP_FOUR)
  if (IsInside(_ClipOne)) discard;
#endif
#if defined(CLIP_TWO) || defined(CLIP_THREE) || defined(CLIP_FOUR)
  if (IsInside(_ClipTwo)) discard;
#endif
#if defined(CLIP_THREE) || defined(CLIP_FOUR)
  if (IsInside(_ClipThree)) discard;
#endif
#if defined(CLIP_FOUR)
  if (IsInside(_ClipFour)) discard;
#endif
  colour = texture(_MainTex, uv.xy) * tint;
}
