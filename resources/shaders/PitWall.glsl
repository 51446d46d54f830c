//@ queue 2400
//@ depth-write off
//@ include Pit
//@ vertex
void main() { PlaceVertex(); }
//@ fragment
// Draws the walls and the bottom of the pit: earth with a grid. Objects in the pit are drawn over them.
void main() {
  if (CylinderHeightOffset == 0.0 && !LooksIntoPit()) discard;
  vec4 grid = MainPicture();
  float depth = clamp((PitViewPosition.y - worldPosition.y) / max(PitViewHeight, 0.01), 0.0, 1.0);
  vec3 earth = tint.rgb * mix(1.0, 0.55, depth);
  colour = vec4(mix(earth, grid.rgb, grid.a), 1.0);
}
