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
uniform sampler2D _MainTex;
// Marks the shape of a picture in the stencil.
void main() {
  if (texture(_MainTex, uv.xy).a * tint.a < 0.5) discard;
  colour = tint;
}
