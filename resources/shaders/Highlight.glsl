//@ queue 3100
//@ include Pit
//@ vertex
void main() { TransformVertex(); }
//@ fragment
// Draws everything in one plain colour. While a pit is open, only parts in the pit are visible.
void main() {
  if (IsHiddenByGround()) discard;
  colour = tint;
}
