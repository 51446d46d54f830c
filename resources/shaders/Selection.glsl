//@ queue 3100
//@ include Pit
//@ vertex
void main() { PlaceVertex(); }
//@ fragment
// Draws selected objects in a bright tone of their colour. While a pit is open, parts below the ground are visible only
// in the pit.
void main() {
  if (IsBuriedOutOfSight()) discard;
  float facing = abs(dot(FacingNormal(), normalize(CameraPosition.xyz - worldPosition)));
  colour = vec4(mix(tint.rgb, vec3(1.0), 0.7 * facing * facing), tint.a);
}
