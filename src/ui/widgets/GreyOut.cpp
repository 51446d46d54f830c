#include "GreyOut.h"

namespace plom {
namespace {
constexpr float SAME_ALPHA = 10.0f / (1 << 24);
}  // namespace

bool ColourOut::Config::IsDimmed() const {
  return AlphaOnly ? std::abs(Element->Tint().A - Dimmed.A) < SAME_ALPHA : Element->Tint() == Dimmed;
}

void ColourOut::Add(Ref<Graphic> element, Colour dimmed, bool alphaOnly) {
  if (!element) return;
  _configs.push_back({std::move(element), dimmed, alphaOnly, {}});
  Refresh();
}

void ColourOut::Remove(const Ref<Graphic>& element) {
  if (!element) return;
  std::erase_if(_configs, [&](const Config& config) { return config.Element == element; });
  Refresh();
}

void ColourOut::Refresh() {
  for (Config& config : _configs) config.Initial = config.Element->Tint();
}

void ColourOut::Dim() {
  for (const Config& config : _configs)
    config.AlphaOnly ? config.Element->SetAlpha(config.Dimmed.A) : config.Element->SetTint(config.Dimmed);
}

void ColourOut::Restore() {
  for (const Config& config : _configs)
    config.AlphaOnly ? config.Element->SetAlpha(config.Initial.A) : config.Element->SetTint(config.Initial);
}

bool ColourOut::IsNotDimmed() const {
  return !_configs.empty() &&
         std::none_of(_configs.begin(), _configs.end(), [](const Config& config) { return config.IsDimmed(); });
}

}  // namespace plom
