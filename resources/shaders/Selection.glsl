//@ queue 3100
//@ include Pit
//@ vertex
void main() { PlaceVertex(); }
//@ fragment
// What is selected shines in its own colour; while a pit is open, what lies in the ground does so only in there.
void main() {
  if (IsBuriedOutOfSight()) discard;
  float facing = abs(dot(FacingNormal(), normalize(CameraPosition.xyz - worldPosition)));
  colour = vec4(mix(tint.rgb, vec3(1.0), 0.7 * facing * facing), tint.a);
}
