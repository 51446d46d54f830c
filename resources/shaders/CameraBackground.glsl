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
uniform vec4 CameraImagePart;  // scale, offset
void main() { colour = vec4(texture(_CameraImage, uv.xy * CameraImagePart.xy + CameraImagePart.zw).rgb, 1.0); }
