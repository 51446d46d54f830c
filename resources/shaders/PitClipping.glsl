//@ queue 3000
//@ blend on
//@ fade GlobalTransparency
//@ depth-write on
//@ include Placemark
//@ include Pit
//@ vertex
void main() { PlaceVertex(); }
//@ fragment
// Draws only the parts of objects that are inside the round pit.
void main() {
  bool isBeside = distance(worldPosition.xz, PitViewPosition.xz) > PitViewRadius;
  float above = worldPosition.y - PitViewPosition.y;
  if (isBeside || above > PitViewHeight * CylinderHeightOffset || above < -PitViewHeight) discard;
  if (CylinderHeightOffset == 0.0 && !LooksIntoPit()) discard;
  colour = PlacemarkColour();
}
