//@ queue 3110
//@ cull off
//@ depth-test off
//@ around 16
//@ keyword SILHOUETTE
//@ default _OutlineWidth 3
//@ include Pit
//@ vertex
// Draws copies of the shape, moved in all directions. The part beside the shape is its outline. With SILHOUETTE, all
// shapes share one outline.
uniform float _OutlineWidth;  // pixels
uniform float Copies;         // 0 while the shape is written to the stencil buffer
void main() {
  PlaceVertex();
  if (Copies < 1.0) return;
  int copy = gl_InstanceID % int(Copies);
  float angle = 6.2831853 * float(copy) / Copies;
  float reach = copy % 2 == 0 ? _OutlineWidth : _OutlineWidth * 0.5;  // closer copies, so that thin shapes leave no gap
  gl_Position.xy += vec2(cos(angle), sin(angle)) * reach * 2.0 / ScreenPixels.xy * gl_Position.w;
}
//@ fragment
void main() {
  if (IsBuriedOutOfSight()) discard;
  colour = tint;
}
