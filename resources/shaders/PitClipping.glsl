//@ queue 3000
//@ blend on
//@ fade GlobalTransparency
//@ depth-write on
//@ include Placemark
//@ vertex
void main() { PlaceVertex(); }
//@ fragment
// Shows only what lies inside the round pit.
uniform vec4 PitViewPosition;
uniform float PitViewRadius;
uniform float PitViewHeight;
uniform float CylinderHeightOffset;  // share of the height that stands above the pit's position
void main() {
  float top = PitViewPosition.y + PitViewHeight * CylinderHeightOffset;
  bool isBeside = distance(worldPosition.xz, PitViewPosition.xz) > PitViewRadius;
  if (isBeside || worldPosition.y > top || worldPosition.y < top - PitViewHeight) discard;
  colour = PlacemarkColour();
}
