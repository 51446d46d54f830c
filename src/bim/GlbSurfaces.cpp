/*
 * Turns glTF materials into the descriptions that the submeshes are drawn with. Surfaces are
 * cached by material, and textures by image, use of alpha and wrap modes, so primitives can share
 * them. ReadSurface sets the colours and numbers first and the textures last, because whether a
 * surface is opaque decides if the alpha of its main texture counts. The first texture also
 * decides which set of texture coordinates the mesh reader loads. A texture that fails is logged
 * and left out, while the rest of the surface is kept.
 */
#include "GlbSurfaces.h"

#include "EngineLog.h"

namespace plom {
namespace {

// The sRGB curve: a straight line near black, a power function above it. 0.5 becomes about 0.735.
float LinearToGamma(float linear) {
  return linear <= 0.0031308f ? linear * 12.92f : 1.055f * std::pow(linear, 1 / 2.4f) - 0.055f;
}

// Uses the numbers only if there are exactly as many as expected; components beyond them keep
// their defaults. The size must not exceed 4.
Vector4 ToVector(const std::vector<float>& numbers, const Vector4& defaults, std::size_t size) {
  Vector4 vector = defaults;
  if (numbers.size() == size) std::ranges::copy(numbers, &vector[0]);
  return vector;
}

std::uint32_t TextureCoordinateSetOf(const GltfTextureReference& reference) {
  const auto& textureTransform = reference.Extensions.Transform;
  // A set named in the transformation takes precedence over the one in the reference itself.
  return textureTransform && textureTransform->TexCoord ? *textureTransform->TexCoord : reference.TexCoord;
}

// Sets a texture's transformation. Converts it, as the coordinate v grows downwards in the file, upwards in the scene.
void SetTextureTransform(const GltfTextureReference& reference, TextureMap& textureMap) {
  const auto& textureTransform = reference.Extensions.Transform;
  if (!textureTransform) return;
  const Vector4 offset = ToVector(textureTransform->Offset, Vector4(0), 2),
                scale = ToVector(textureTransform->Scale, Vector4(1), 2);
  textureMap.Rotation = textureTransform->Rotation;
  // Follows from putting 1 - v for v before and after the file's transformation. Without rotation,
  // a scale of 2 and an offset of 0.25 give 1 - 0.25 - 2 = -1.25 for v. Check: the file maps v = 0
  // to 0.25, which is 0.75 in the scene, and there 2 * 1 - 1.25 = 0.75.
  textureMap.ScaleAndOffset = {scale.x, scale.y, offset.x + scale.y * std::sin(textureMap.Rotation),
                               1 - offset.y - scale.y * std::cos(textureMap.Rotation)};
}

Texture::Wrap WrapModeOf(std::uint32_t code) {
  constexpr std::uint32_t CLAMP_TO_EDGE = 33071, MIRRORED_REPEAT = 33648;
  // Codes other than these two repeat the texture.
  return code == CLAMP_TO_EDGE     ? Texture::Wrap::Clamp
         : code == MIRRORED_REPEAT ? Texture::Wrap::Mirror
                                   : Texture::Wrap::Repeat;
}

Image WithoutAlpha(Image image) {
  constexpr std::size_t CHANNELS = 4, ALPHA = 3;
  // Alpha is the last of four bytes per pixel, so this sets bytes 3, 7, 11 and so on.
  for (std::size_t i = ALPHA; i < image.Rgba.size(); i += CHANNELS) image.Rgba[i] = 255;
  return image;
}

}  // namespace

Colour LinearToGamma(const Vector4& linear) {
  // The curve is meant for 0 to 1, so brighter values such as 1.5 become 1. Alpha is not a
  // brightness and stays linear.
  const Vector4 clampedColour = glm::clamp(linear, 0.0f, 1.0f);
  return {LinearToGamma(clampedColour.r), LinearToGamma(clampedColour.g), LinearToGamma(clampedColour.b),
          clampedColour.a};
}

const GlbSurfaces::Surface& GlbSurfaces::SurfaceOfMaterial(const GltfIndex& material) {
  const auto [cachedSurface, isNewSurface] = _surfaces.try_emplace(material);
  // Primitives without a material share one entry, which keeps the default surface.
  if (isNewSurface && material) cachedSurface->second = ReadSurface(EntryAt(_file.Description.Materials, *material));
  return cachedSurface->second;
}

GlbSurfaces::Surface GlbSurfaces::ReadSurface(const GltfMaterial& material) {
  const auto& metallicRoughness = material.PbrMetallicRoughness;
  const auto& specularGlossiness = material.Extensions.Specular;
  Surface surface;
  // A masked surface is not opaque, as its alpha is compared with the cutoff, but it is not marked
  // as transparent either. Unknown modes count as opaque.
  surface.IsOpaque = material.AlphaMode != "BLEND" && material.AlphaMode != "MASK";
  MaterialDescription& appearance = surface.Appearance;
  appearance.IsTransparent = material.AlphaMode == "BLEND";
  MaterialParameters& parameters = appearance.Parameters;
  if (specularGlossiness) {
    appearance.Tint = LinearToGamma(ToVector(specularGlossiness->Colour, Vector4(1), 4));
    parameters.Glossiness = specularGlossiness->GlossinessFactor;
  }
  // If a material has both descriptions, this tint replaces the one set above, while the
  // glossiness stays.
  if (metallicRoughness) {
    appearance.Tint = LinearToGamma(ToVector(metallicRoughness->Colour, Vector4(1), 4));
    if (!material.Extensions.Unlit) {
      parameters.Metallic = metallicRoughness->MetallicFactor;
      parameters.Roughness = metallicRoughness->RoughnessFactor;
    }
  }
  // Must come after both tints, as either may bring an alpha that an opaque surface ignores.
  if (surface.IsOpaque) appearance.Tint.A = 1;
  const Colour emissiveColour = LinearToGamma(ToVector(material.EmissiveFactor, Vector4(0), 3));
  parameters.EmissiveColour = {emissiveColour.R, emissiveColour.G, emissiveColour.B};
  parameters.IsDoubleSided = material.DoubleSided;
  if (material.AlphaMode == "MASK") parameters.AlphaCutoff = material.AlphaCutoff;
  if (material.NormalTexture) parameters.BumpScale = material.NormalTexture->Scale;
  SetTextureMaps(material, surface);
  return surface;
}

// Sets a surface's textures. Leaves out textures that use another set of texture coordinates than the first texture.
void GlbSurfaces::SetTextureMaps(const GltfMaterial& material, Surface& surface) {
  const auto& metallicRoughness = material.PbrMetallicRoughness;
  const auto& specularGlossiness = material.Extensions.Specular;
  using Reference = std::optional<GltfTextureReference>;
  // Points into the material, so the list must not outlive it. The order matters: the first
  // texture present decides the set of texture coordinates.
  std::vector<std::pair<TextureMapType, const Reference*>> textureReferences;
  // The colour texture of the specular description is used only if the metallic one has none.
  if (metallicRoughness && metallicRoughness->ColourTexture)
    textureReferences.emplace_back(TextureMapType::Main, &metallicRoughness->ColourTexture);
  else if (specularGlossiness)
    textureReferences.emplace_back(TextureMapType::Main, &specularGlossiness->ColourTexture);
  if (metallicRoughness && !material.Extensions.Unlit)
    textureReferences.emplace_back(TextureMapType::Metal, &metallicRoughness->MetallicRoughnessTexture);
  if (specularGlossiness)
    textureReferences.emplace_back(TextureMapType::Gloss, &specularGlossiness->SpecularGlossinessTexture);
  textureReferences.insert(textureReferences.end(), {{TextureMapType::Bump, &material.NormalTexture},
                                                     {TextureMapType::Occlusion, &material.OcclusionTexture},
                                                     {TextureMapType::Emissive, &material.EmissiveTexture}});
  std::erase_if(textureReferences, [](const auto& textureReference) { return !textureReference.second->has_value(); });
  if (textureReferences.empty()) return;
  // If the main texture uses set 0 and the occlusion texture set 1, the mesh gets set 0 and the
  // occlusion is left out.
  surface.TextureCoordinateSet = TextureCoordinateSetOf(**textureReferences.front().second);
  for (const auto& [mapType, optionalReference] : textureReferences) {
    const GltfTextureReference& textureReference = **optionalReference;
    if (TextureCoordinateSetOf(textureReference) != surface.TextureCoordinateSet) {
      WriteLog(LogKind::Error, "Multiple UV sets are not supported!");
      continue;
    }
    // The alpha of a gloss texture is kept, whatever the surface. That of the main texture matters
    // only if the surface is not opaque, and the other maps are read without it.
    const bool isAlphaUsed = mapType == TextureMapType::Gloss || (mapType == TextureMapType::Main && !surface.IsOpaque);
    TextureMap& textureMap = surface.Appearance.Map(mapType);
    textureMap.Texture = FindOrReadTexture(textureReference, !isAlphaUsed);
    SetTextureTransform(textureReference, textureMap);
  }
}

// Returns null if the texture is missing or cannot be read. The model is then shown without the texture.
TexturePtr GlbSurfaces::FindOrReadTexture(const GltfTextureReference& reference, bool isAlphaIgnored) {
  const GltfDescription& fileDescription = _file.Description;
  const auto logMissingEntry = [](const char* entryType, std::uint32_t index) {
    WriteLog(LogKind::Error, Format("{0} #{1} not found", entryType, index));
    return nullptr;
  };
  if (reference.Index >= fileDescription.Textures.size()) return logMissingEntry("Texture", reference.Index);
  const GltfTexture& texture = fileDescription.Textures[reference.Index];
  if (!texture.Source) return nullptr;  // the texture has an unsupported format
  if (*texture.Source >= fileDescription.Images.size()) return logMissingEntry("Image", *texture.Source);
  // Keeps the default sampler if the texture names none or one that does not exist.
  GltfSampler sampler;
  if (texture.Sampler && *texture.Sampler < fileDescription.Samplers.size())
    sampler = fileDescription.Samplers[*texture.Sampler];
  // Refers to the image rather than the texture, so two textures with the same image and settings
  // share one. An image used both with and without alpha gets two entries.
  const TextureKey textureKey{*texture.Source, isAlphaIgnored, {WrapModeOf(sampler.WrapS), WrapModeOf(sampler.WrapT)}};
  const auto [cachedTexture, isNewTexture] = _textures.try_emplace(textureKey);
  // The entry exists before the texture is read. After a failure it stays null, so the same
  // texture is neither tried nor logged again.
  if (isNewTexture) try {
      cachedTexture->second = ReadTexture(textureKey);
    } catch (...) {
      WriteException(std::current_exception());
    }
  return cachedTexture->second;
}

TexturePtr GlbSurfaces::ReadTexture(const TextureKey& textureKey) const {
  // FindOrReadTexture has already checked this index.
  const GltfImage& image = _file.Description.Images[textureKey.ImageIndex];
  if (!image.BufferView) throw std::runtime_error("A texture of the model is in another file.");
  const std::string_view imageBytes = _file.BytesOfBufferView(*image.BufferView);
  const auto [width, height] = SizeOfImage(imageBytes);
  // Only the size is read now; the pixels are decoded when the callback runs. It keeps its own
  // copy of the encoded bytes, as imageBytes is only a view and does not keep them alive. The
  // shared pointer lets copies of the callback use the same bytes.
  return Texture::CreateFromPixelSource(
      width, height,
      [encoded = std::make_shared<const std::string>(imageBytes), isAlphaIgnored = textureKey.IsAlphaIgnored] {
        return isAlphaIgnored ? WithoutAlpha(DecodeImage(*encoded)) : DecodeImage(*encoded);
      },
      textureKey.WrapModes);
}

}  // namespace plom
