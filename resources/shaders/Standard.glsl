//@ queue 2000
//@ vertex
void main() { PlaceVertex(); tint *= VertexTint; }
//@ fragment
uniform sampler2D _MainTex;
uniform vec4 _EmissionColor;
void main() {
  vec4 surface = texture(_MainTex, uv.xy) * tint;
  colour = vec4(Lit(surface.rgb) + _EmissionColor.rgb, surface.a);
}
