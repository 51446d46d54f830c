//@ queue 3000
//@ blend on
//@ fade GlobalTransparency
//@ depth-write on
//@ include Placemark
//@ include Pit
//@ vertex
void main() { PlaceVertex(); }
//@ fragment
// Shows only what lies inside the round pit.
void main() {
  float top = PitTop();
  bool isBeside = distance(worldPosition.xz, PitViewPosition.xz) > PitViewRadius;
  if (isBeside || worldPosition.y > top || worldPosition.y < top - PitViewHeight) discard;
  colour = PlacemarkColour();
}
