//@ queue 3000
//@ blend on
//@ fade GlobalTransparency
//@ depth-write on
//@ include Placemark
//@ include Pit
//@ vertex
void main() { TransformVertex(); }
//@ fragment
// Draws only what is visible through the pit's opening, down to the depth of the pit.
void main() {
  if (worldPosition.y < PitViewPosition.y - PitViewHeight || !LooksIntoPit()) discard;
  colour = PlacemarkColour();
}
