//@ queue 1000
//@ cull off
//@ depth-write off
//@ vertex
void main() { TransformVertex(); }
//@ fragment
uniform samplerCube _Cube;
void main() {
  vec3 viewRay = worldPosition - CameraPosition.xyz;
  colour = vec4(texture(_Cube, -viewRay).rgb, 1.0) * tint;  // the cube is upside down, see CubeFace
}
