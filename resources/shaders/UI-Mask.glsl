//@ queue 3000
//@ cull off
//@ vertex
void main() { PlaceVertex(); }
//@ fragment
// Writes the shape of a picture to the stencil buffer.
void main() {
  if (MainPicture().a * tint.a < 0.5) discard;
  colour = tint;
}
