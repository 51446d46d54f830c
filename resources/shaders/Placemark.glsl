// The surface of placemarks and building models, and the effect of the sliders that hide parts of the scene.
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
uniform vec4 CrossSectionPoint;       // a point of the plane that hides one side of the scene
uniform vec4 CrossSectionNormal;      // points to the visible side
uniform float GlobalOcclusionRadius;  // metres; hides everything farther from the camera. 0: no limit

// Discards the pixel if it is in a hidden part of the scene. Otherwise, returns the opacity of the scene.
float OpacityAfterClipping() {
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

// Returns the pixel's texture coordinates: scaled, rotated, then moved.
vec2 TextureCoordinates(vec4 fit, vec4 rotation) {
  vec2 coordinates = uv.xy * fit.xy;
#ifdef _UV_ROTATION
  coordinates = mat2(rotation.xy, rotation.zw) * coordinates;
#endif
  return coordinates + fit.zw;
}
vec4 ReadTexture(sampler2D image, vec4 fit, vec4 rotation) {
  return OriginalColour(texture(image, TextureCoordinates(fit, rotation)));
}

// Returns the normal, changed by the normal map. The directions of the map's axes are computed from the position and
// the texture coordinates of neighbouring pixels.
vec3 SurfaceNormal() {
  vec3 normal = NormalOfVisibleSide();
#ifdef _NORMALMAP
  vec3 right = dFdx(worldPosition), up = dFdy(worldPosition);
  vec2 coordinates = TextureCoordinates(_BumpMapFit, _BumpMapRotation), rightUv = dFdx(coordinates),
       upUv = dFdy(coordinates);
  vec3 a = cross(up, normal), b = cross(normal, right);
  float side = sign(dot(right, a));
  vec3 alongU = (a * rightUv.x + b * upUv.x) * side, alongV = (a * rightUv.y + b * upUv.y) * side;
  float size = inversesqrt(max(max(dot(alongU, alongU), dot(alongV, alongV)), 1e-20));
  vec3 bumpNormal = ReadTexture(_BumpMap, _BumpMapFit, _BumpMapRotation).xyz * 2.0 - 1.0;
  normal = normalize(alongU * size * bumpNormal.x * _BumpScale + alongV * size * bumpNormal.y * _BumpScale +
                     normal * bumpNormal.z);
#endif
  return normal;
}

vec4 PlacemarkColour() {
  float opacity = OpacityAfterClipping();
  vec4 surfaceColour = ReadTexture(_MainTex, _MainTexFit, _MainTexRotation) * tint;
  if (surfaceColour.a < _Cutoff) discard;
  float metallic = _Metallic;
  float roughness = _Roughness * (1.0 - _Glossiness);
#ifdef _METALLICGLOSSMAP
  vec4 metallicGloss = ReadTexture(_MetallicGlossMap, _MetallicGlossMapFit, _MetallicGlossMapRotation);
  metallic *= metallicGloss.b;
  roughness *= metallicGloss.g;
#endif
#ifdef _SPECGLOSSMAP
  roughness = 1.0 - _Glossiness * ReadTexture(_SpecGlossMap, _SpecGlossMapFit, _SpecGlossMapRotation).a;
#endif
  vec3 normal = SurfaceNormal();
  vec3 litColour = ApplyLight(surfaceColour.rgb * (1.0 - 0.4 * metallic), normal);
#ifdef _OCCLUSION
  litColour *= ReadTexture(_OcclusionMap, _OcclusionMapFit, _OcclusionMapRotation).r;
#endif
  vec3 reflectedRay = reflect(normalize(worldPosition - CameraPosition.xyz), normal);
  float reflection = pow(max(dot(reflectedRay, DIRECTION_TO_SUN), 0.0), mix(64.0, 4.0, roughness)) * (1.0 - roughness);
  litColour += mix(vec3(0.25), surfaceColour.rgb, metallic) * reflection;
#ifdef _EMISSION
  litColour += _EmissionColor.rgb * ReadTexture(_EmissionMap, _EmissionMapFit, _EmissionMapRotation).rgb;
#endif
  return vec4(litColour, surfaceColour.a * opacity);
}

// Returns the position in the triangle: each coordinate is 1 at one corner and 0 on the opposite side. At the corners,
// uv.zw is (1, 0), (0.1, 0) and (0, 1).
vec3 BarycentricCoordinates() {
  float secondCoordinate = (1.0 - uv.z - uv.w) / 0.9;
  return vec3(uv.z - 0.1 * secondCoordinate, secondCoordinate, uv.w);
}
