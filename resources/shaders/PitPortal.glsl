//@ queue 3000
//@ blend on
//@ fade GlobalTransparency
//@ depth-write on
//@ include Placemark
//@ include Pit
//@ vertex
void main() { PlaceVertex(); }
//@ fragment
// Shows what is seen through the pit's opening, down to the pit's depth.
void main() {
  if (worldPosition.y < PitViewPosition.y - PitViewHeight || !LooksIntoPit()) discard;
  colour = PlacemarkColour();
}
