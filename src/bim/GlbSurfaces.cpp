#include "GlbSurfaces.h"

#include "EngineLog.h"

namespace plom {
namespace {

float ToGamma(float linear) {
  return linear <= 0.0031308f ? linear * 12.92f : 1.055f * std::pow(linear, 1 / 2.4f) - 0.055f;
}

Vector4 VectorOf(const std::vector<float>& numbers, const Vector4& otherwise, std::size_t size) {
  Vector4 vector = otherwise;
  if (numbers.size() == size) std::ranges::copy(numbers, &vector[0]);
  return vector;
}

std::uint32_t SetOf(const GltfTextureReference& reference) {
  const auto& transform = reference.Extensions.Transform;
  return transform && transform->TexCoord ? *transform->TexCoord : reference.TexCoord;
}

// The file's texture places grow downwards, those of the scene upwards.
void Lay(const GltfTextureReference& reference, TextureMap& map) {
  const auto& transform = reference.Extensions.Transform;
  if (!transform) return;
  const Vector4 offset = VectorOf(transform->Offset, Vector4(0), 2), scale = VectorOf(transform->Scale, Vector4(1), 2);
  map.Turn = transform->Rotation;
  map.Fit = {scale.x, scale.y, offset.x + scale.y * std::sin(map.Turn), 1 - offset.y - scale.y * std::cos(map.Turn)};
}

Texture::Wrap WrapOf(std::uint32_t code) {
  constexpr std::uint32_t CLAMP_TO_EDGE = 33071, MIRRORED_REPEAT = 33648;
  return code == CLAMP_TO_EDGE     ? Texture::Wrap::Clamp
         : code == MIRRORED_REPEAT ? Texture::Wrap::Mirror
                                   : Texture::Wrap::Repeat;
}

Image Solid(Image image) {
  constexpr std::size_t CHANNELS = 4, ALPHA = 3;
  for (std::size_t i = ALPHA; i < image.Rgba.size(); i += CHANNELS) image.Rgba[i] = 255;
  return image;
}

}  // namespace

Colour ToGamma(const Vector4& linear) {
  const Vector4 kept = glm::clamp(linear, 0.0f, 1.0f);
  return {ToGamma(kept.r), ToGamma(kept.g), ToGamma(kept.b), kept.a};
}

const GlbSurfaces::Surface& GlbSurfaces::Of(const GltfIndex& material) {
  const auto [known, isNew] = _surfaces.try_emplace(material);
  if (isNew && material) known->second = Read(EntryOf(_file.Description.Materials, *material));
  return known->second;
}

GlbSurfaces::Surface GlbSurfaces::Read(const GltfMaterial& material) {
  const auto& metallic = material.PbrMetallicRoughness;
  const auto& specular = material.Extensions.Specular;
  Surface surface;
  surface.IsOpaque = material.AlphaMode != "BLEND" && material.AlphaMode != "MASK";
  MaterialDescription& look = surface.Look;
  look.IsTransparent = material.AlphaMode == "BLEND";
  MaterialParameters& finish = look.Finish;
  if (specular) {
    look.Tint = ToGamma(VectorOf(specular->Colour, Vector4(1), 4));
    finish.Glossiness = specular->GlossinessFactor;
  }
  if (metallic) {
    look.Tint = ToGamma(VectorOf(metallic->Colour, Vector4(1), 4));
    if (!material.Extensions.Unlit) {
      finish.Metallic = metallic->MetallicFactor;
      finish.Roughness = metallic->RoughnessFactor;
    }
  }
  if (surface.IsOpaque) look.Tint.A = 1;
  const Colour glow = ToGamma(VectorOf(material.EmissiveFactor, Vector4(0), 3));
  finish.Emissive = {glow.R, glow.G, glow.B};
  finish.IsDoubleSided = material.DoubleSided;
  if (material.AlphaMode == "MASK") finish.Cutoff = material.AlphaCutoff;
  if (material.NormalTexture) finish.BumpScale = material.NormalTexture->Scale;
  SetMaps(material, surface);
  return surface;
}

// Vertices have one place on all pictures: the first picture tells which of theirs.
void GlbSurfaces::SetMaps(const GltfMaterial& material, Surface& surface) {
  const auto& metallic = material.PbrMetallicRoughness;
  const auto& specular = material.Extensions.Specular;
  using Reference = std::optional<GltfTextureReference>;
  std::vector<std::pair<TextureMapType, const Reference*>> maps;
  if (metallic && metallic->Picture)
    maps.emplace_back(TextureMapType::Main, &metallic->Picture);
  else if (specular)
    maps.emplace_back(TextureMapType::Main, &specular->Picture);
  if (metallic && !material.Extensions.Unlit)
    maps.emplace_back(TextureMapType::Metal, &metallic->MetallicRoughnessTexture);
  if (specular) maps.emplace_back(TextureMapType::Gloss, &specular->SpecularGlossinessTexture);
  maps.insert(maps.end(), {{TextureMapType::Bump, &material.NormalTexture},
                           {TextureMapType::Occlusion, &material.OcclusionTexture},
                           {TextureMapType::Emissive, &material.EmissiveTexture}});
  std::erase_if(maps, [](const auto& map) { return !map.second->has_value(); });
  if (maps.empty()) return;
  surface.TextureSet = SetOf(**maps.front().second);
  for (const auto& [use, named] : maps) {
    const GltfTextureReference& reference = **named;
    if (SetOf(reference) != surface.TextureSet) {
      WriteLog(LogKind::Error, "Multiple UV sets are not supported!");
      continue;
    }
    const bool hasAlpha = use == TextureMapType::Gloss || (use == TextureMapType::Main && !surface.IsOpaque);
    TextureMap& map = surface.Look.Map(use);
    map.Picture = PictureOf(reference, !hasAlpha);
    Lay(reference, map);
  }
}

// Without a picture that cannot be had, the model stands all the same.
TexturePtr GlbSurfaces::PictureOf(const GltfTextureReference& reference, bool isSolid) {
  const GltfDescription& description = _file.Description;
  const auto missing = [](const char* what, std::uint32_t index) {
    WriteLog(LogKind::Error, Format("{0} #{1} not found", what, index));
    return nullptr;
  };
  if (reference.Index >= description.Textures.size()) return missing("Texture", reference.Index);
  const GltfTexture& texture = description.Textures[reference.Index];
  if (!texture.Source) return nullptr;  // it comes in a format that nobody here reads
  if (*texture.Source >= description.Images.size()) return missing("Image", *texture.Source);
  GltfSampler sampler;
  if (texture.Sampler && *texture.Sampler < description.Samplers.size())
    sampler = description.Samplers[*texture.Sampler];
  const PictureKey key{*texture.Source, isSolid, {WrapOf(sampler.WrapS), WrapOf(sampler.WrapT)}};
  const auto [known, isNew] = _pictures.try_emplace(key);
  if (isNew) try {
      known->second = Read(key);
    } catch (...) {
      WriteException(std::current_exception());
    }
  return known->second;
}

TexturePtr GlbSurfaces::Read(const PictureKey& key) const {
  const GltfImage& image = _file.Description.Images[key.Image];
  if (!image.BufferView) throw std::runtime_error("A picture of the model lies in another file.");
  const std::string_view bytes = _file.BytesOf(*image.BufferView);
  const auto [width, height] = SizeOfImage(bytes);
  return Texture::Made(
      width, height,
      [encoded = std::make_shared<const std::string>(bytes), isSolid = key.IsSolid] {
        return isSolid ? Solid(DecodeImage(*encoded)) : DecodeImage(*encoded);
      },
      key.Wraps);
}

}  // namespace plom
