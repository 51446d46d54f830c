#include "GreyOut.h"

namespace plom {
namespace {
constexpr float ALPHA_TOLERANCE = 10.0f / (1 << 24);
}  // namespace

bool GraphicsDimmer::Config::IsDimmed() const {
  return AlphaOnly ? std::abs(Element->Tint().A - Dimmed.A) < ALPHA_TOLERANCE : Element->Tint() == Dimmed;
}

void GraphicsDimmer::Add(Ref<Graphic> element, Colour dimmed, bool alphaOnly) {
  if (!element) return;
  _configs.push_back({std::move(element), dimmed, alphaOnly, {}});
  Refresh();
}

void GraphicsDimmer::Remove(const Ref<Graphic>& element) {
  if (!element) return;
  std::erase_if(_configs, [&](const Config& config) { return config.Element == element; });
  Refresh();
}

void GraphicsDimmer::Refresh() {
  for (Config& config : _configs) config.Initial = config.Element->Tint();
}

void GraphicsDimmer::Dim() {
  for (const Config& config : _configs)
    config.AlphaOnly ? config.Element->SetAlpha(config.Dimmed.A) : config.Element->SetTint(config.Dimmed);
}

void GraphicsDimmer::Restore() {
  for (const Config& config : _configs)
    config.AlphaOnly ? config.Element->SetAlpha(config.Initial.A) : config.Element->SetTint(config.Initial);
}

bool GraphicsDimmer::IsNotDimmed() const {
  return !_configs.empty() &&
         std::none_of(_configs.begin(), _configs.end(), [](const Config& config) { return config.IsDimmed(); });
}

}  // namespace plom
