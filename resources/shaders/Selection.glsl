//@ queue 3100
//@ include Pit
//@ vertex
void main() { TransformVertex(); }
//@ fragment
// Draws selected objects in a bright tone of their colour. While a pit is open, parts below the ground are visible only
// in the pit.
void main() {
  if (IsHiddenUnderground()) discard;
  float facingRatio = abs(dot(NormalOfVisibleSide(), normalize(CameraPosition.xyz - worldPosition)));
  colour = vec4(mix(tint.rgb, vec3(1.0), 0.7 * facingRatio * facingRatio), tint.a);
}
