#include "UIAnimator.h"

#include "Clock.h"

namespace plom {

void UIAnimator::Initialize(bool hideObject) {
  _panel = &RectOf(Object());
  _offsetMax = _panel->OffsetMax();
  _offsetMin = _panel->OffsetMin();
  _fullScreenAnchor = _panel->AnchorMax().y;
  if (!hideObject) return;
  _panel->SetAnchors(_panel->AnchorMin(), {_panel->AnchorMax().x, 0});
  _panel->SetOffsetMax(_offsetMax);
}

std::optional<float> UIAnimator::AnchorFor(OccupiedArea location) const {
  switch (location) {
    case OccupiedArea::None: return 0.0f;
    case OccupiedArea::HalfOfScreen: return 0.5f * _fullScreenAnchor;
    case OccupiedArea::SeventyFivePercents: return 0.75f * _fullScreenAnchor;
    case OccupiedArea::FullScreen: return _fullScreenAnchor;
  }
  return {};
}

Routine UIAnimator::FadeIn(OccupiedArea location) {
  const auto anchor = AnchorFor(location);
  return Slide(this, anchor.value_or(_panel->AnchorMax().y), false);
}

void UIAnimator::FadeInInstantly(OccupiedArea location) {
  if (const auto anchor = AnchorFor(location)) StartRoutine(Slide(this, *anchor, true));
}

Routine UIAnimator::FadeOut(Ref<RectTransform> target, float endpoint) {
  return Lift(this, std::move(target), endpoint, false);
}

void UIAnimator::FadeOutInstantly(Ref<RectTransform> target, float endpoint) {
  StartRoutine(Lift(this, std::move(target), endpoint, true));
}

Routine UIAnimator::Slide(Ref<UIAnimator> animator, float endpoint, bool instantly) {
  const float sign = endpoint > 0 ? 1 : -1;
  const auto remainingDistance = [&] { return (endpoint - animator->_panel->AnchorMax().y) * sign; };
  if (remainingDistance() <= 0) co_return;
  const int slide = ++animator->_slideCount;  // ends an earlier slide, which compares its number
  while (animator && animator->_slideCount == slide &&
         remainingDistance() > 0) {  // a panel may be destroyed while it slides
    RectTransform& panel = *animator->_panel;
    const float step = animator->FadeInSpeedInAnchorPoints * static_cast<float>(CurrentClock().FrameDelta());
    const float y = instantly || step > remainingDistance() ? endpoint : panel.AnchorMax().y + step * sign;
    panel.SetAnchors(panel.AnchorMin(), {panel.AnchorMax().x, y});
    panel.SetOffsetMax(animator->_offsetMax);
    co_yield NextFrame{};
  }
}

Routine UIAnimator::Lift(Ref<UIAnimator> animator, Ref<RectTransform> target, float endpoint, bool instantly) {
  while (animator && target && target->AnchoredPosition().y < endpoint) {
    const float next = target->AnchoredPosition().y + animator->FadeOutSpeedInPixels;
    target->SetAnchoredPosition({target->AnchoredPosition().x, instantly ? endpoint : std::min(next, endpoint)});
    target->SetOffsetMin(animator->_offsetMin);
    co_yield NextFrame{};
  }
}

}  // namespace plom
