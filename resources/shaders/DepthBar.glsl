//@ queue 4000
//@ depth-test off
//@ include Pit
//@ vertex
void main() { PlaceVertex(); }
//@ fragment
// Seen through what it measures; while a pit is open, only in there.
void main() {
  if (IsHiddenByGround()) discard;
  colour = tint;
}
