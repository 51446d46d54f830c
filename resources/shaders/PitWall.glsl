//@ queue 2400
//@ blend on
//@ include Pit
//@ vertex
void main() { PlaceVertex(); }
//@ fragment
// The pit's own walls and bottom: earth with a grid over it. The ground before an open pit shines through them.
void main() {
  bool isBehindGround = CylinderHeightOffset == 0.0 && !IsSeenThroughOpening();
  vec4 grid = MainPicture();
  float depth = clamp((PitTop() - worldPosition.y) / max(PitViewHeight, 0.01), 0.0, 1.0);
  vec3 earth = tint.rgb * mix(1.0, 0.55, depth);
  colour = vec4(mix(earth, grid.rgb, grid.a), isBehindGround ? 0.45 : 1.0);
}
