//@ queue 3000
//@ depth-write on
//@ vertex
void main() { PlaceVertex(); tint *= VertexTint; }
//@ fragment
uniform sampler2D _MainTex;
uniform sampler2D _EmissionMap;
uniform vec4 _EmissionColor;
uniform float GlobalTransparency;
uniform vec4 CrossSectionPoint;
uniform vec4 CrossSectionNormal;
uniform float GlobalOcclusionRadius;
void main() {
  bool isCutAway = dot(worldPosition - CrossSectionPoint.xyz, CrossSectionNormal.xyz) < 0.0;
  bool isOutOfReach = GlobalOcclusionRadius > 0.0 && distance(worldPosition.xz, CameraPosition.xz) > GlobalOcclusionRadius;
  if (isCutAway || isOutOfReach) discard;
  vec4 surface = texture(_MainTex, uv.xy) * tint;
  colour = vec4(Lit(surface.rgb) + _EmissionColor.rgb * texture(_EmissionMap, uv.xy).rgb, surface.a * GlobalTransparency);
}
