// Used for placemarks and building models: their surface, and the sliders that hide parts of the scene.
//@ cut on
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
//@ default _MainTexRotation 1 0 0 1
//@ default _MetallicGlossMapRotation 1 0 0 1
//@ default _SpecGlossMapRotation 1 0 0 1
//@ default _BumpMapRotation 1 0 0 1
//@ default _OcclusionMapRotation 1 0 0 1
//@ default _EmissionMapRotation 1 0 0 1
uniform float GlobalTransparency;     // opacity: 0 is invisible, 1 is opaque
uniform vec4 CrossSectionPoint;       // on a plane that hides one side of the scene
uniform vec4 CrossSectionNormal;      // points to the visible side
uniform float GlobalOcclusionRadius;  // metres; hides everything farther from the camera. 0: no limit

float Presence() {
  if (dot(worldPosition - CrossSectionPoint.xyz, CrossSectionNormal.xyz) < 0.0) discard;
#ifndef IGNORE_GLOBAL_OCCLUSION
  if (GlobalOcclusionRadius > 0.0 && distance(worldPosition.xz, CameraPosition.xz) > GlobalOcclusionRadius) discard;
#endif
  return GlobalTransparency;
}

uniform sampler2D _MetallicGlossMap, _SpecGlossMap, _BumpMap, _OcclusionMap, _EmissionMap;
uniform vec4 _MetallicGlossMapFit, _SpecGlossMapFit, _BumpMapFit, _OcclusionMapFit, _EmissionMapFit;
uniform vec4 _MainTexRotation, _MetallicGlossMapRotation, _SpecGlossMapRotation, _BumpMapRotation,
    _OcclusionMapRotation, _EmissionMapRotation;  // two columns of a 2x2 matrix
uniform float _Metallic, _Roughness, _Glossiness, _BumpScale, _Cutoff;
uniform vec4 _EmissionColor;

// Returns the texture coordinates: scaled, rotated, then moved.
vec2 PlaceOn(vec4 fit, vec4 rotation) {
  vec2 place = uv.xy * fit.xy;
#ifdef _UV_ROTATION
  place = mat2(rotation.xy, rotation.zw) * place;
#endif
  return place + fit.zw;
}
vec4 Map(sampler2D map, vec4 fit, vec4 rotation) { return Plain(texture(map, PlaceOn(fit, rotation))); }

vec3 SurfaceNormal() {
  vec3 normal = FacingNormal();
#ifdef _NORMALMAP
  vec3 right = dFdx(worldPosition), up = dFdy(worldPosition);
  vec2 place = PlaceOn(_BumpMapFit, _BumpMapRotation), rightUv = dFdx(place), upUv = dFdy(place);
  vec3 a = cross(up, normal), b = cross(normal, right);
  float side = sign(dot(right, a));
  vec3 alongU = (a * rightUv.x + b * upUv.x) * side, alongV = (a * rightUv.y + b * upUv.y) * side;
  float size = inversesqrt(max(max(dot(alongU, alongU), dot(alongV, alongV)), 1e-20));
  vec3 bump = Map(_BumpMap, _BumpMapFit, _BumpMapRotation).xyz * 2.0 - 1.0;
  normal = normalize(alongU * size * bump.x * _BumpScale + alongV * size * bump.y * _BumpScale + normal * bump.z);
#endif
  return normal;
}

vec4 PlacemarkColour() {
  float presence = Presence();
  vec4 surface = Map(_MainTex, _MainTexFit, _MainTexRotation) * tint;
  if (surface.a < _Cutoff) discard;
  float metallic = _Metallic;
  float roughness = _Roughness * (1.0 - _Glossiness);
#ifdef _METALLICGLOSSMAP
  vec4 metal = Map(_MetallicGlossMap, _MetallicGlossMapFit, _MetallicGlossMapRotation);
  metallic *= metal.b;
  roughness *= metal.g;
#endif
#ifdef _SPECGLOSSMAP
  roughness = 1.0 - _Glossiness * Map(_SpecGlossMap, _SpecGlossMapFit, _SpecGlossMapRotation).a;
#endif
  vec3 normal = SurfaceNormal();
  vec3 light = Lit(surface.rgb * (1.0 - 0.4 * metallic), normal);
#ifdef _OCCLUSION
  light *= Map(_OcclusionMap, _OcclusionMapFit, _OcclusionMapRotation).r;
#endif
  vec3 mirrored = reflect(normalize(worldPosition - CameraPosition.xyz), normal);
  float shine = pow(max(dot(mirrored, SUN), 0.0), mix(64.0, 4.0, roughness)) * (1.0 - roughness);
  light += mix(vec3(0.25), surface.rgb, metallic) * shine;
#ifdef _EMISSION
  light += _EmissionColor.rgb * Map(_EmissionMap, _EmissionMapFit, _EmissionMapRotation).rgb;
#endif
  return vec4(light, surface.a * presence);
}

// Returns the position in the triangle: each coordinate is 1 at one corner and 0 on the opposite side. The corners have
// the uv.zw (1, 0), (0.1, 0) and (0, 1).
vec3 NearnessToCorners() {
  float second = (1.0 - uv.z - uv.w) / 0.9;
  return vec3(uv.z - 0.1 * second, second, uv.w);
}
