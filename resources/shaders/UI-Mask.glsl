//@ queue 3000
//@ cull off
//@ vertex
void main() { TransformVertex(); }
//@ fragment
// Writes a mask to the stencil buffer: the parts of a picture with an opacity of at least 0.5.
void main() {
  if (MainTextureColour().a * tint.a < 0.5) discard;
  colour = tint;
}
