//@ queue 3050
//@ cull off
//@ depth-write off
//@ vertex
void main() { PlaceVertex(); tint *= VertexTint; }
//@ fragment
uniform sampler2D _FontAtlas;
void main() {
  float cover = LetterCover(_FontAtlas, uv.xy);
  if (cover < 0.01) discard;
  colour = vec4(tint.rgb, tint.a * cover);
}
