//@ queue 4000
//@ depth-test off
//@ include Pit
//@ vertex
void main() { TransformVertex(); }
//@ fragment
// Draws the bar that shows an object's depth. The bar is visible through the object, but while a pit is open, only in
// the pit.
void main() {
  if (IsHiddenByGround()) discard;
  colour = tint;
}
