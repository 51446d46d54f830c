//@ queue 2400
//@ depth-write off
//@ include Pit
//@ vertex
void main() { PlaceVertex(); }
//@ fragment
// Like PitWall, but drawn only where the user looks into the pit.
void main() {
  if (!LooksIntoPit()) discard;
  vec4 grid = MainPicture();
  float depth = clamp((PitViewPosition.y - worldPosition.y) / max(PitViewHeight, 0.01), 0.0, 1.0);
  vec3 earth = tint.rgb * mix(1.0, 0.55, depth);
  colour = vec4(mix(earth, grid.rgb, grid.a), 1.0);
}
