//@ queue 3000
//@ cull off
//@ vertex
void main() { PlaceVertex(); }
//@ fragment
// Marks the shape of a picture in the stencil.
void main() {
  if (MainPicture().a * tint.a < 0.5) discard;
  colour = tint;
}
