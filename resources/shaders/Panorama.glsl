//@ queue 1000
//@ cull off
//@ depth-write off
//@ vertex
void main() { PlaceVertex(); }
//@ fragment
uniform samplerCube _Cube;
void main() {
  vec3 sight = worldPosition - CameraPosition.xyz;
  colour = vec4(texture(_Cube, -sight).rgb, 1.0) * tint;  // the cube is upside down, see CubeFace
}
