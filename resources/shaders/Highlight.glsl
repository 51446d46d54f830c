//@ queue 3100
//@ include Pit
//@ vertex
void main() { PlaceVertex(); }
//@ fragment
// A plain colour; while a pit is open, it is seen only in there.
void main() {
  if (IsHiddenByGround()) discard;
  colour = tint;
}
