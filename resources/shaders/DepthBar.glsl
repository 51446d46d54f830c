//@ queue 4000
//@ depth-test off
//@ include Pit
//@ vertex
void main() { PlaceVertex(); }
//@ fragment
// Is visible through the object that it measures. While a pit is open, it is visible only in the pit.
void main() {
  if (IsHiddenByGround()) discard;
  colour = tint;
}
