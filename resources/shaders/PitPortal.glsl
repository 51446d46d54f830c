//@ queue 3000
//@ blend on
//@ fade GlobalTransparency
//@ depth-write on
//@ include Placemark
//@ vertex
void main() { PlaceVertex(); }
//@ fragment
// Shows what is seen through the pit's opening, down to the pit's depth.
uniform vec4 PitViewPosition;
uniform float PitViewRadius;
uniform float PitViewHeight;
uniform float CylinderHeightOffset;  // share of the height that stands above the pit's position
void main() {
  float top = PitViewPosition.y + PitViewHeight * CylinderHeightOffset;
  vec3 sight = worldPosition - CameraPosition.xyz;
  bool isSeenFromAbove = CameraPosition.y > top && worldPosition.y < top;
  if (!isSeenFromAbove || worldPosition.y < top - PitViewHeight) discard;
  vec2 opening = CameraPosition.xz + sight.xz * (top - CameraPosition.y) / sight.y;
  if (distance(opening, PitViewPosition.xz) > PitViewRadius) discard;
  colour = PlacemarkColour();
}
