//@ queue 2000
//@ vertex
void main() { PlaceVertex(); tint *= VertexTint; }
//@ fragment
// Shows only what lies inside the round pit.
uniform sampler2D _MainTex;
uniform vec4 PitViewPosition;
uniform float PitViewRadius;
uniform float PitViewHeight;
uniform float CylinderHeightOffset;
void main() {
  vec3 fromPit = worldPosition - PitViewPosition.xyz;
  float top = PitViewHeight * CylinderHeightOffset;
  if (length(fromPit.xz) > PitViewRadius || fromPit.y > top || fromPit.y < top - PitViewHeight) discard;
  vec4 surface = texture(_MainTex, uv.xy) * tint;
  colour = vec4(Lit(surface.rgb), surface.a);
}
