//@ queue 2400
//@ depth-write off
//@ include Pit
//@ vertex
void main() { TransformVertex(); }
//@ fragment
// Draws the walls and the bottom of the pit: earth with a grid. Objects in the pit are drawn over them.
void main() {
  if (CylinderHeightOffset == 0.0 && !LooksIntoPit()) discard;
  vec4 gridColour = MainTextureColour();
  float depthRatio = clamp((PitViewPosition.y - worldPosition.y) / max(PitViewHeight, 0.01), 0.0, 1.0);
  vec3 earthColour = tint.rgb * mix(1.0, 0.55, depthRatio);
  colour = vec4(mix(earthColour, gridColour.rgb, gridColour.a), 1.0);
}
