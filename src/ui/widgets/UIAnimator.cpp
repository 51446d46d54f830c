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

std::optional<float> UIAnimator::UpperAnchorFor(OccupiedArea location) const {
  switch (location) {
    case OccupiedArea::None: return 0.0f;
    case OccupiedArea::HalfOfScreen: return 0.5f * _fullScreenAnchor;
    case OccupiedArea::SeventyFivePercents: return 0.75f * _fullScreenAnchor;
    case OccupiedArea::FullScreen: return _fullScreenAnchor;
  }
  return {};
}

Routine UIAnimator::FadeIn(OccupiedArea location) {
  const auto upperAnchor = UpperAnchorFor(location);
  return SlidePanelEdge(this, upperAnchor.value_or(_panel->AnchorMax().y), false);
}

void UIAnimator::FadeInInstantly(OccupiedArea location) {
  if (const auto upperAnchor = UpperAnchorFor(location)) StartRoutine(SlidePanelEdge(this, *upperAnchor, true));
}

Routine UIAnimator::FadeOut(Ref<RectTransform> target, float endpoint) {
  return MoveTargetUp(this, std::move(target), endpoint, false);
}

void UIAnimator::FadeOutInstantly(Ref<RectTransform> target, float endpoint) {
  StartRoutine(MoveTargetUp(this, std::move(target), endpoint, true));
}

Routine UIAnimator::SlidePanelEdge(Ref<UIAnimator> animator, float endpoint, bool instantly) {
  const float directionSign = endpoint > 0 ? 1 : -1;
  const auto remainingDistance = [&] { return (endpoint - animator->_panel->AnchorMax().y) * directionSign; };
  if (remainingDistance() <= 0) co_return;
  const int slideNumber = ++animator->_startedSlideCount;
  // Stops early if the panel is destroyed, or if a newer call has started to move the edge.
  while (animator && animator->_startedSlideCount == slideNumber && remainingDistance() > 0) {
    RectTransform& panel = *animator->_panel;
    const float anchorStep = animator->FadeInSpeedInAnchorPoints * static_cast<float>(CurrentClock().FrameDelta());
    const float y =
        instantly || anchorStep > remainingDistance() ? endpoint : panel.AnchorMax().y + anchorStep * directionSign;
    panel.SetAnchors(panel.AnchorMin(), {panel.AnchorMax().x, y});
    panel.SetOffsetMax(animator->_offsetMax);
    co_yield NextFrame{};
  }
}

Routine UIAnimator::MoveTargetUp(Ref<UIAnimator> animator, Ref<RectTransform> target, float endpoint, bool instantly) {
  while (animator && target && target->AnchoredPosition().y < endpoint) {
    const float nextY = target->AnchoredPosition().y + animator->FadeOutSpeedInPixels;
    target->SetAnchoredPosition({target->AnchoredPosition().x, instantly ? endpoint : std::min(nextY, endpoint)});
    target->SetOffsetMin(animator->_offsetMin);
    co_yield NextFrame{};
  }
}

}  // namespace plom
