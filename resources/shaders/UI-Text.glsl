//@ queue 3000
//@ cull off
//@ vertex
void main() {
  uv = Uv0;
  tint = VertexTint;
  worldPosition = Position;
  gl_Position = ViewProjection * vec4(Position, 1.0);
}
//@ fragment
uniform sampler2D _FontAtlas;
void main() { colour = vec4(tint.rgb, tint.a * LetterCover(_FontAtlas, uv.xy)); }
