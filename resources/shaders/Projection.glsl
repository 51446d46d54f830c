//@ queue 3000
//@ cull off
//@ vertex
void main() { PlaceVertex(); tint *= VertexTint; }
//@ fragment
uniform sampler2D _MainTex;
uniform float _Emission;
uniform float _AlphaCutoff;
uniform float _DisplayUserBounds;
uniform float UserPositionBounds;
uniform float MaxDistance;
void main() {
  vec4 surface = texture(_MainTex, uv.xy) * tint;
  if (surface.a <= _AlphaCutoff) discard;
  surface.rgb *= 1.0 + _Emission;
  if (_DisplayUserBounds > 0.5) {
    float away = distance(worldPosition.xz, CameraPosition.xz);
    float wave = 1.0 - smoothstep(0.0, 0.25, abs(away - UserPositionBounds));
    surface.a *= (0.4 + 0.6 * wave) * (1.0 - smoothstep(MaxDistance * 0.8, MaxDistance, away));
  }
  colour = surface;
}
