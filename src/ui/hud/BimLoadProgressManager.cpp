#include "BimLoadProgressManager.h"

namespace plom {
namespace {

constexpr const char* BAR_TIMER = "ShowBimProgressBar";

// As wide as the other notifications, with a strip that fills up.
ImageGraphic& BuildBar(SceneObject& bar, Event<>& clicked) {
  RectOf(bar);
  auto& plate = bar.Add<ImageGraphic>();
  plate.SetTint(GLASS_COLOUR);
  plate.SetSprite(RoundedSprite(CORNER_RADIUS));
  bar.Add<LayoutElement>().PreferredSize = {-1, TOUCH_SIZE};
  auto& button = bar.Add<Button>();
  button.Clicked.AddListener(&button, [&clicked] { clicked.Invoke(); });
  return AddProgressStrip(bar, "Progress", SCREEN_MARGIN).Fill;
}

}  // namespace

void BimLoadProgressManager::OnCreated() { _log = LogManager::GetLogger<BimLoadProgressManager>(); }

void BimLoadProgressManager::SetupNewProgress(const BimDataProgressTrackerPtr& progressTracker) {
  if (_currentTracker) {
    _log->LogWarning("Start new bim loading when previous is still in progress");
    _currentTracker->OnProgressChanged.RemoveListeners(this);
    _currentTracker->OnCompleted.RemoveListeners(this);
    _currentTracker->OnSourceTrackerAdded.RemoveListeners(this);
    HideBar();
  }
  _log->LogInfo("Models begin to load");
  _progress = 0;
  _currentTracker = progressTracker;
  _currentTracker->OnSourceTrackerAdded.AddListener(this, [this](const BimSourceViewModel&) {
    if (!IsTimerRunning(BAR_TIMER) && !_progressImage) StartTimer(BAR_TIMER, BAR_DELAY_SECONDS, [this] { ShowBar(); });
  });
  _currentTracker->OnProgressChanged.AddListener(this, [this](float progress) {
    _progress = progress;
    if (_progressImage) _progressImage->SetFill(ImageGraphic::FillMethod::Horizontal, progress);
  });
  _currentTracker->OnCompleted.AddListener(this, &BimLoadProgressManager::OnComplete);

  const bool wasShown = _currentProgressDetails && _currentProgressDetails->IsShown();
  CreateDetails();
  if (wasShown) _currentProgressDetails->Show();
}

void BimLoadProgressManager::CreateDetails() {
  if (_currentProgressDetails) Destroy(&_currentProgressDetails->Object());
  _currentProgressDetails = &OpenScreen<BimProgressDetailsController>(&BuildBimProgressDetails, "BimProgressDetails");
  _currentProgressDetails->Hide();
  _currentProgressDetails->Init(*_currentTracker);
  _currentProgressDetails->OnMenuHideRequest.AddListener(this, [this] { OnHideDetailsRequested.Invoke(); });
}

void BimLoadProgressManager::ShowBar() {
  const auto bar = SceneObject::Create("BimProgressBar");
  _progressImage = &BuildBar(*bar, OnShowDetailsRequested);
  _progressImage->SetFill(ImageGraphic::FillMethod::Horizontal, _progress);
  _progressBarNotificationId =
      SingletonOf<INotificationManager>().ShowCustomNotificationPermanent(bar, "BimProgressBar");
}

void BimLoadProgressManager::HideBar() {
  CancelTimer(BAR_TIMER);
  if (!_progressImage) return;
  SingletonOf<INotificationManager>().HideNotification(_progressBarNotificationId);
  _progressImage = nullptr;
}

void BimLoadProgressManager::OnComplete() {
  _log->LogInfo("Models have been loaded");
  _currentTracker = nullptr;
  HideBar();
  if (_currentProgressDetails && !_currentProgressDetails->IsShown()) Destroy(&_currentProgressDetails->Object());
}

void BimLoadProgressManager::ShowProgressDetails() {
  if (!_currentProgressDetails) return OnHideDetailsRequested.Invoke();  // loading has ended since they were asked for
  _currentProgressDetails->Show();
}

void BimLoadProgressManager::HideProgressDetails() {
  if (!_currentProgressDetails) return;
  if (_currentTracker)
    _currentProgressDetails->Hide();
  else
    Destroy(&_currentProgressDetails->Object());
}

}  // namespace plom
