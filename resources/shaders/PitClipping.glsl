//@ queue 3000
//@ blend on
//@ fade GlobalTransparency
//@ depth-write on
//@ include Placemark
//@ include Pit
//@ vertex
void main() { TransformVertex(); }
//@ fragment
// Draws only the parts of objects that are inside the round pit.
void main() {
  bool isBesidePit = distance(worldPosition.xz, PitViewPosition.xz) > PitViewRadius;
  float height = worldPosition.y - PitViewPosition.y;  // above the pit's opening
  if (isBesidePit || height > PitViewHeight * CylinderHeightOffset || height < -PitViewHeight) discard;
  if (CylinderHeightOffset == 0.0 && !LooksIntoPit()) discard;
  colour = PlacemarkColour();
}
