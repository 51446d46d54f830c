//@ queue 3000
//@ cull off
//@ default MaxDistance 7.5
//@ include Pit
//@ vertex
void main() { TransformVertex(); }
//@ fragment
// Draws marks: bands on the ground and down the wall of a pit. They can glow, and a wave can run along them, away from
// the user.
uniform float _Emission;  // 0 to 2
uniform float _AlphaCutoff;
uniform float _DisplayUserBounds;  // 1 shows the wave
uniform float UserPositionBounds;  // distance of the wave from the user, in metres
uniform float MaxDistance;         // distance at which marks with a wave have faded out, in metres
const float WAVE_WIDTH = 0.25;     // metres on each side of the wave's centre
void main() {
  vec4 markColour = MainTextureColour() * tint;
  bool isOnPitWall = abs(worldNormal.y) < 0.5 && distance(worldPosition.xz, PitViewPosition.xz) < PitViewRadius;
  if (markColour.a <= _AlphaCutoff || LooksIntoPit() != isOnPitWall) discard;
  if (_DisplayUserBounds > 0.5) {
    float userDistance = distance(worldPosition.xz, CameraPosition.xz);
    float waveRatio = 1.0 - smoothstep(0.0, WAVE_WIDTH, abs(userDistance - UserPositionBounds));
    markColour.a *= mix(0.4, 1.0, waveRatio) * (1.0 - smoothstep(MaxDistance * 0.8, MaxDistance, userDistance));
  }
  vec3 glowingColour = mix(markColour.rgb, vec3(1.0), clamp(_Emission * 0.25, 0.0, 0.6));
  colour = vec4(glowingColour, min(1.0, markColour.a * (1.0 + _Emission * 0.5)));
}
