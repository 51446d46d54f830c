//@ queue 2400
//@ include Pit
//@ vertex
void main() { PlaceVertex(); }
//@ fragment
// The pit's own walls and bottom: earth with a grid over it. The ground before an open pit hides them.
void main() {
  if (CylinderHeightOffset == 0.0 && !IsSeenThroughOpening()) discard;
  vec4 grid = MainPicture();
  float depth = clamp((PitTop() - worldPosition.y) / max(PitViewHeight, 0.01), 0.0, 1.0);
  vec3 earth = tint.rgb * mix(1.0, 0.55, depth);
  colour = vec4(mix(earth, grid.rgb, grid.a), 1.0);
}
