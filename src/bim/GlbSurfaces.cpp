#include "GlbSurfaces.h"

#include "EngineLog.h"

namespace plom {
namespace {

float ToGamma(float linear) {
  return linear <= 0.0031308f ? linear * 12.92f : 1.055f * std::pow(linear, 1 / 2.4f) - 0.055f;
}

Vector4 VectorOf(const std::vector<float>& numbers, const Vector4& defaults, std::size_t size) {
  Vector4 vector = defaults;
  if (numbers.size() == size) std::ranges::copy(numbers, &vector[0]);
  return vector;
}

std::uint32_t TextureSetOf(const GltfTextureReference& reference) {
  const auto& transform = reference.Extensions.Transform;
  return transform && transform->TexCoord ? *transform->TexCoord : reference.TexCoord;
}

// Converts the transformation of a texture: in the file, the coordinate v grows downwards, in the scene upwards.
void SetTransform(const GltfTextureReference& reference, TextureMap& map) {
  const auto& transform = reference.Extensions.Transform;
  if (!transform) return;
  const Vector4 offset = VectorOf(transform->Offset, Vector4(0), 2), scale = VectorOf(transform->Scale, Vector4(1), 2);
  map.Rotation = transform->Rotation;
  map.ScaleAndOffset = {scale.x, scale.y, offset.x + scale.y * std::sin(map.Rotation),
                        1 - offset.y - scale.y * std::cos(map.Rotation)};
}

Texture::Wrap WrapOf(std::uint32_t code) {
  constexpr std::uint32_t CLAMP_TO_EDGE = 33071, MIRRORED_REPEAT = 33648;
  return code == CLAMP_TO_EDGE     ? Texture::Wrap::Clamp
         : code == MIRRORED_REPEAT ? Texture::Wrap::Mirror
                                   : Texture::Wrap::Repeat;
}

Image WithoutAlpha(Image image) {
  constexpr std::size_t CHANNELS = 4, ALPHA = 3;
  for (std::size_t i = ALPHA; i < image.Rgba.size(); i += CHANNELS) image.Rgba[i] = 255;
  return image;
}

}  // namespace

Colour ToGamma(const Vector4& linear) {
  const Vector4 clamped = glm::clamp(linear, 0.0f, 1.0f);
  return {ToGamma(clamped.r), ToGamma(clamped.g), ToGamma(clamped.b), clamped.a};
}

const GlbSurfaces::Surface& GlbSurfaces::Of(const GltfIndex& material) {
  const auto [cached, isNew] = _surfaces.try_emplace(material);
  if (isNew && material) cached->second = Read(EntryOf(_file.Description.Materials, *material));
  return cached->second;
}

GlbSurfaces::Surface GlbSurfaces::Read(const GltfMaterial& material) {
  const auto& metallicRoughness = material.PbrMetallicRoughness;
  const auto& specularGlossiness = material.Extensions.Specular;
  Surface surface;
  surface.IsOpaque = material.AlphaMode != "BLEND" && material.AlphaMode != "MASK";
  MaterialDescription& appearance = surface.Appearance;
  appearance.IsTransparent = material.AlphaMode == "BLEND";
  MaterialParameters& parameters = appearance.Parameters;
  if (specularGlossiness) {
    appearance.Tint = ToGamma(VectorOf(specularGlossiness->Colour, Vector4(1), 4));
    parameters.Glossiness = specularGlossiness->GlossinessFactor;
  }
  if (metallicRoughness) {
    appearance.Tint = ToGamma(VectorOf(metallicRoughness->Colour, Vector4(1), 4));
    if (!material.Extensions.Unlit) {
      parameters.Metallic = metallicRoughness->MetallicFactor;
      parameters.Roughness = metallicRoughness->RoughnessFactor;
    }
  }
  if (surface.IsOpaque) appearance.Tint.A = 1;
  const Colour emissive = ToGamma(VectorOf(material.EmissiveFactor, Vector4(0), 3));
  parameters.Emissive = {emissive.R, emissive.G, emissive.B};
  parameters.IsDoubleSided = material.DoubleSided;
  if (material.AlphaMode == "MASK") parameters.Cutoff = material.AlphaCutoff;
  if (material.NormalTexture) parameters.BumpScale = material.NormalTexture->Scale;
  SetMaps(material, surface);
  return surface;
}

// Sets a surface's textures. Leaves out those with another set of coordinates than the first: only one is supported.
void GlbSurfaces::SetMaps(const GltfMaterial& material, Surface& surface) {
  const auto& metallicRoughness = material.PbrMetallicRoughness;
  const auto& specularGlossiness = material.Extensions.Specular;
  using Reference = std::optional<GltfTextureReference>;
  std::vector<std::pair<TextureMapType, const Reference*>> maps;
  if (metallicRoughness && metallicRoughness->Picture)
    maps.emplace_back(TextureMapType::Main, &metallicRoughness->Picture);
  else if (specularGlossiness)
    maps.emplace_back(TextureMapType::Main, &specularGlossiness->Picture);
  if (metallicRoughness && !material.Extensions.Unlit)
    maps.emplace_back(TextureMapType::Metal, &metallicRoughness->MetallicRoughnessTexture);
  if (specularGlossiness) maps.emplace_back(TextureMapType::Gloss, &specularGlossiness->SpecularGlossinessTexture);
  maps.insert(maps.end(), {{TextureMapType::Bump, &material.NormalTexture},
                           {TextureMapType::Occlusion, &material.OcclusionTexture},
                           {TextureMapType::Emissive, &material.EmissiveTexture}});
  std::erase_if(maps, [](const auto& map) { return !map.second->has_value(); });
  if (maps.empty()) return;
  surface.TextureSet = TextureSetOf(**maps.front().second);
  for (const auto& [type, found] : maps) {
    const GltfTextureReference& reference = **found;
    if (TextureSetOf(reference) != surface.TextureSet) {
      WriteLog(LogKind::Error, "Multiple UV sets are not supported!");
      continue;
    }
    const bool hasAlpha = type == TextureMapType::Gloss || (type == TextureMapType::Main && !surface.IsOpaque);
    TextureMap& map = surface.Appearance.Map(type);
    map.Picture = FindTexture(reference, !hasAlpha);
    SetTransform(reference, map);
  }
}

// Returns null if the texture is missing or cannot be read. The model is then shown without the texture.
TexturePtr GlbSurfaces::FindTexture(const GltfTextureReference& reference, bool isSolid) {
  const GltfDescription& description = _file.Description;
  const auto logMissing = [](const char* what, std::uint32_t index) {
    WriteLog(LogKind::Error, Format("{0} #{1} not found", what, index));
    return nullptr;
  };
  if (reference.Index >= description.Textures.size()) return logMissing("Texture", reference.Index);
  const GltfTexture& texture = description.Textures[reference.Index];
  if (!texture.Source) return nullptr;  // the texture has an unsupported format
  if (*texture.Source >= description.Images.size()) return logMissing("Image", *texture.Source);
  GltfSampler sampler;
  if (texture.Sampler && *texture.Sampler < description.Samplers.size())
    sampler = description.Samplers[*texture.Sampler];
  const TextureKey key{*texture.Source, isSolid, {WrapOf(sampler.WrapS), WrapOf(sampler.WrapT)}};
  const auto [cachedTexture, isNew] = _textures.try_emplace(key);
  if (isNew) try {
      cachedTexture->second = Read(key);
    } catch (...) {
      WriteException(std::current_exception());
    }
  return cachedTexture->second;
}

TexturePtr GlbSurfaces::Read(const TextureKey& key) const {
  const GltfImage& image = _file.Description.Images[key.Image];
  if (!image.BufferView) throw std::runtime_error("A texture of the model is in another file.");
  const std::string_view bytes = _file.BytesOf(*image.BufferView);
  const auto [width, height] = SizeOfImage(bytes);
  return Texture::FromSource(
      width, height,
      [encoded = std::make_shared<const std::string>(bytes), isSolid = key.IsSolid] {
        return isSolid ? WithoutAlpha(DecodeImage(*encoded)) : DecodeImage(*encoded);
      },
      key.Wraps);
}

}  // namespace plom
