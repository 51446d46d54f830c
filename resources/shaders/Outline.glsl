//@ queue 3110
//@ cull off
//@ depth-test off
//@ around 16
//@ keyword SILHOUETTE
//@ default _OutlineWidth 3
//@ include Pit
//@ vertex
// The shape again, moved in all directions: what stands out is the outline. Each thing is outlined by itself; with
// SILHOUETTE all of them share one outline around the whole.
uniform float _OutlineWidth;  // pixels
uniform float Copies;         // 0 while the shape itself is marked
void main() {
  PlaceVertex();
  if (Copies < 1.0) return;
  int copy = gl_InstanceID % int(Copies);
  float angle = 6.2831853 * float(copy) / Copies;
  float reach = copy % 2 == 0 ? _OutlineWidth : _OutlineWidth * 0.5;  // thin shapes leave no gap
  gl_Position.xy += vec2(cos(angle), sin(angle)) * reach * 2.0 / ScreenPixels.xy * gl_Position.w;
}
//@ fragment
void main() {
  if (IsBuriedOutOfSight()) discard;
  colour = tint;
}
