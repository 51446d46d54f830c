//@ queue 1900
//@ vertex
void main() { PlaceVertex(); }
//@ fragment
// Fills the depth around the pit, so that nothing shows but through its opening.
uniform vec4 PitViewPosition;
uniform float PitViewRadius;
uniform sampler2D _CameraImage;
void main() {
  if (length(worldPosition.xz - PitViewPosition.xz) < PitViewRadius) discard;
  colour = texture(_CameraImage, gl_FragCoord.xy / ScreenPixels.xy);
}
