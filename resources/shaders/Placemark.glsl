// What placemarks and models share: their surface, and how much of it the scene's sliders leave.
//@ keyword IGNORE_GLOBAL_OCCLUSION
//@ keyword _UV_ROTATION
//@ keyword _METALLICGLOSSMAP
//@ keyword _SPECGLOSSMAP
//@ keyword _NORMALMAP
//@ keyword _OCCLUSION
//@ keyword _EMISSION
//@ default GlobalTransparency 1
//@ default _Roughness 1
//@ default _BumpScale 1
//@ default _MetallicGlossMapFit 1 1 0 0
//@ default _SpecGlossMapFit 1 1 0 0
//@ default _BumpMapFit 1 1 0 0
//@ default _OcclusionMapFit 1 1 0 0
//@ default _EmissionMapFit 1 1 0 0
uniform float GlobalTransparency;     // 1 shows everything
uniform vec4 CrossSectionPoint;       // what lies on this side of the plane is cut away
uniform vec4 CrossSectionNormal;
uniform float GlobalOcclusionRadius;  // metres around the camera; 0 is no limit

float Presence() {
  if (dot(worldPosition - CrossSectionPoint.xyz, CrossSectionNormal.xyz) < 0.0) discard;
#ifndef IGNORE_GLOBAL_OCCLUSION
  if (GlobalOcclusionRadius > 0.0 && distance(worldPosition.xz, CameraPosition.xz) > GlobalOcclusionRadius) discard;
#endif
  return GlobalTransparency;
}

uniform vec4 _MainTexRotation;  // two columns
uniform sampler2D _MetallicGlossMap, _SpecGlossMap, _BumpMap, _OcclusionMap, _EmissionMap;
uniform vec4 _MetallicGlossMapFit, _SpecGlossMapFit, _BumpMapFit, _OcclusionMapFit, _EmissionMapFit;
uniform float _Metallic, _Roughness, _Glossiness, _BumpScale, _Cutoff;
uniform vec4 _EmissionColor;

vec4 Map(sampler2D map, vec4 fit) {
  vec2 place = uv.xy * fit.xy;
#ifdef _UV_ROTATION
  place = mat2(_MainTexRotation.xy, _MainTexRotation.zw) * place;
#endif
  return Plain(texture(map, place + fit.zw));
}

vec3 SurfaceNormal() {
  vec3 normal = FacingNormal();
#ifdef _NORMALMAP
  vec3 right = dFdx(worldPosition), up = dFdy(worldPosition);
  vec2 rightUv = dFdx(uv.xy), upUv = dFdy(uv.xy);
  vec3 a = cross(up, normal), b = cross(normal, right);
  float side = sign(dot(right, a));
  vec3 alongU = (a * rightUv.x + b * upUv.x) * side, alongV = (a * rightUv.y + b * upUv.y) * side;
  float size = inversesqrt(max(max(dot(alongU, alongU), dot(alongV, alongV)), 1e-20));
  vec3 bump = Map(_BumpMap, _BumpMapFit).xyz * 2.0 - 1.0;
  normal = normalize(alongU * size * bump.x * _BumpScale + alongV * size * bump.y * _BumpScale + normal * bump.z);
#endif
  return normal;
}

vec4 PlacemarkColour() {
  float presence = Presence();
  vec4 surface = Map(_MainTex, _MainTexFit) * tint;
  if (surface.a < _Cutoff) discard;
  float metallic = _Metallic;
  float roughness = _Roughness * (1.0 - _Glossiness);
#ifdef _METALLICGLOSSMAP
  vec4 metal = Map(_MetallicGlossMap, _MetallicGlossMapFit);
  metallic *= metal.b;
  roughness *= metal.g;
#endif
#ifdef _SPECGLOSSMAP
  roughness = 1.0 - _Glossiness * Map(_SpecGlossMap, _SpecGlossMapFit).a;
#endif
  vec3 normal = SurfaceNormal();
  vec3 light = Lit(surface.rgb * (1.0 - 0.4 * metallic), normal);
#ifdef _OCCLUSION
  light *= Map(_OcclusionMap, _OcclusionMapFit).r;
#endif
  vec3 mirrored = reflect(normalize(worldPosition - CameraPosition.xyz), normal);
  float shine = pow(max(dot(mirrored, SUN), 0.0), mix(64.0, 4.0, roughness)) * (1.0 - roughness);
  light += mix(vec3(0.25), surface.rgb, metallic) * shine;
#ifdef _EMISSION
  light += _EmissionColor.rgb * Map(_EmissionMap, _EmissionMapFit).rgb;
#endif
  return vec4(light, surface.a * presence);
}

// How near the corners of its triangle are, 1 at each: uv.zw hold them as 1 0, 0.1 0 and 0 1.
vec3 NearnessToCorners() {
  float second = (1.0 - uv.z - uv.w) / 0.9;
  return vec3(uv.z - 0.1 * second, second, uv.w);
}
