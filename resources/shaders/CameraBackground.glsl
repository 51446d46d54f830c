//@ queue 1000
//@ cull off
//@ depth-write off
//@ depth-test off
//@ vertex
void main() {
  uv = Uv0;
  gl_Position = vec4(Position.xy * 2.0, 0.0, 1.0);
}
//@ fragment
uniform sampler2D _CameraImage;
void main() { colour = vec4(texture(_CameraImage, uv.xy).rgb, 1.0); }
