//@ queue 3000
//@ cull off
//@ keyword CLIP_ONE
//@ keyword CLIP_TWO
//@ keyword CLIP_THREE
//@ keyword CLIP_FOUR
//@ vertex
void main() { TransformVertex(); }
//@ fragment
// Draws only the inner side of one to four planes. Each plane has a normal (xyz) and a distance (w): on the inner side,
// dot(normal, position) + w is positive. Planes that are not set clip nothing.
uniform vec4 _ClipPlaneOne, _ClipPlaneTwo, _ClipPlaneThree, _ClipPlaneFour;
void Clip(vec4 plane) {
  if (dot(vec4(worldPosition, 1.0), plane) < 0.0) discard;
}
void main() {
#if defined(CLIP_ONE) || defined(CLIP_TWO) || defined(CLIP_THREE) || defined(CLIP_FOUR)
  Clip(_ClipPlaneOne);
#endif
#if defined(CLIP_TWO) || defined(CLIP_THREE) || defined(CLIP_FOUR)
  Clip(_ClipPlaneTwo);
#endif
#if defined(CLIP_THREE) || defined(CLIP_FOUR)
  Clip(_ClipPlaneThree);
#endif
#if defined(CLIP_FOUR)
  Clip(_ClipPlaneFour);
#endif
  colour = MainTextureColour() * tint;
}
