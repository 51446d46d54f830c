//@ queue 3110
//@ cull off
//@ depth-test off
//@ around 16
//@ keyword SILHOUETTE
//@ default _OutlineWidth 3
//@ include Pit
//@ vertex
// Draws copies of the shape, shifted in all directions. The parts of the copies beside the shape are its outline. With
// SILHOUETTE, all shapes share one outline.
uniform float _OutlineWidth;  // pixels
uniform float Copies;         // 0 while the shape is written to the stencil buffer
void main() {
  TransformVertex();
  if (Copies < 1.0) return;
  int copyIndex = gl_InstanceID % int(Copies);
  float angle = 6.2831853 * float(copyIndex) / Copies;
  // Every second copy is closer. Otherwise, there would be a gap between a thin shape and its outline.
  float offsetPixels = copyIndex % 2 == 0 ? _OutlineWidth : _OutlineWidth * 0.5;
  gl_Position.xy += vec2(cos(angle), sin(angle)) * offsetPixels * 2.0 / ScreenPixels.xy * gl_Position.w;
}
//@ fragment
void main() {
  if (IsHiddenUnderground()) discard;
  colour = tint;
}
