#include "BimDataProgressTracker.h"

#include <numeric>

#include "Clock.h"
#include "LogManager.h"
#include "ThrowIfEmpty.h"

namespace plom {
namespace {

ILog& Log() {
  static const LogPtr log = LogManager::GetLogger<BimDataProgressTracker>();
  return *log;
}

}  // namespace

BimSourceProgressTracker::BimSourceProgressTracker(std::string sourceSlug, const std::vector<BimNodeViewModel>& nodes,
                                                   MessageHub& hub)
    : _sourceSlug(std::move(sourceSlug)) {
  for (const BimNodeViewModel& node : nodes) _progressByNode[node.CompositeId];
  hub.Subscribe<BimNodeChunksCountCalculatedMessage>(
      this, [this](const auto& message) { SetChunkCount(message.NodeId, message.ChunksCount); });
  hub.Subscribe<BimNodeChunkRenderedMessage>(this, [this](const auto& message) { OnChunkRendered(message.NodeId); });
  hub.Subscribe<BimNodeEndedMessage>(this, [this](const auto& message) {
    if (!_progressByNode.contains(message.NodeId)) return;
    message.HasFailed ? ReportIssue(message.NodeId) : ForceComplete(message.NodeId);
  });
}

void BimSourceProgressTracker::TrackNodeLoadProgress(const std::string& nodeId, float progress) {
  const auto nodeProgress = _progressByNode.find(nodeId);
  if (_isLoadCancelled || nodeProgress == _progressByNode.end()) return;
  nodeProgress->second.LoadProgress = progress;
  _loadProgress = MeanNodeProgress(&NodeProgress::LoadProgress);
  OnLoadProgressChanged.Invoke();
}

void BimSourceProgressTracker::SetChunkCount(const std::string& nodeId, int count) {
  const auto nodeProgress = _progressByNode.find(nodeId);
  if (nodeProgress == _progressByNode.end()) return;
  nodeProgress->second.TotalChunks = count;
  if (nodeProgress->second.LoadProgress < 1)
    TrackNodeLoadProgress(nodeId, 1);  // if another load has downloaded the node
}

void BimSourceProgressTracker::OnChunkRendered(const std::string& nodeId) {
  const auto found = _progressByNode.find(nodeId);
  if (_isLoadCancelled || IsRenderCompleted() || found == _progressByNode.end()) return;
  NodeProgress& nodeProgress = found->second;
  nodeProgress.RenderProgress = nodeProgress.TotalChunks == 0 ? 1
                                                              : static_cast<float>(++nodeProgress.RenderedChunks) /
                                                                    static_cast<float>(nodeProgress.TotalChunks);
  _renderProgress = MeanNodeProgress(&NodeProgress::RenderProgress);
  OnRenderProgressChanged.Invoke();
}

float BimSourceProgressTracker::MeanNodeProgress(float NodeProgress::*progressMember) const {
  const float progressSum = std::accumulate(
      _progressByNode.begin(), _progressByNode.end(), 0.0f,
      [&](float total, const auto& nodeProgress) { return total + nodeProgress.second.*progressMember; });
  return progressSum / static_cast<float>(_progressByNode.size());
}

void BimSourceProgressTracker::ForceComplete(const std::string& nodeId) {
  const auto self = shared_from_this();  // keeps this tracker alive if a listener releases it
  TrackNodeLoadProgress(nodeId, 1);
  if (const auto nodeProgress = _progressByNode.find(nodeId); nodeProgress != _progressByNode.end())
    nodeProgress->second.TotalChunks = 0;
  OnChunkRendered(nodeId);
}

void BimSourceProgressTracker::ReportIssue(const std::string& nodeId) {
  const auto self = shared_from_this();
  OnIssueOccured.Invoke();
  ForceComplete(nodeId);
}

void BimSourceProgressTracker::CancelLoad() {
  if (_isLoadCancelled) return;
  const auto self = shared_from_this();
  _isLoadCancelled = true;
  _loadProgress = _renderProgress = 1;
  OnCancelled.Invoke(_sourceSlug);
}

BimDataProgressTracker::BimDataProgressTracker(std::shared_ptr<MessageHub> messengerHub)
    : _messengerHub(std::move(messengerHub)) {
  ThrowIfEmpty(_messengerHub, "messengerHub");
}

BimSourceProgressTrackerPtr BimDataProgressTracker::CreateSourceTracker(const BimSourceViewModel& source,
                                                                        const std::vector<BimNodeViewModel>& nodes) {
  const auto sourceTracker = std::make_shared<BimSourceProgressTracker>(source.Slug, nodes, *_messengerHub);
  _sourceTrackers[source.Slug] = sourceTracker;
  sourceTracker->OnLoadProgressChanged.AddListener(this, &BimDataProgressTracker::RecalculateProgress);
  sourceTracker->OnRenderProgressChanged.AddListener(this, &BimDataProgressTracker::RecalculateProgress);
  sourceTracker->OnCancelled.AddListener(this, &BimDataProgressTracker::RemoveSourceTracker);
  OnSourceTrackerAdded.Invoke(source);
  return sourceTracker;
}

BimSourceProgressTrackerPtr BimDataProgressTracker::GetSourceTracker(const std::string& sourceSlug) const {
  const auto found = _sourceTrackers.find(sourceSlug);
  return found == _sourceTrackers.end() ? nullptr : found->second;
}

void BimDataProgressTracker::CompleteSetup() {
  _isSetupComplete = true;
  RecalculateProgress();
}

void BimDataProgressTracker::CancelLoad() {
  const auto trackersToCancel = _sourceTrackers;  // a copy, as each cancelled tracker is removed from _sourceTrackers
  for (const auto& [slug, sourceTracker] : trackersToCancel) sourceTracker->CancelLoad();
  CompleteSetup();
}

void BimDataProgressTracker::RecalculateProgress() {
  if (_isCompleted) return;
  float progressSum = 0;
  for (const auto& [slug, sourceTracker] : _sourceTrackers)
    progressSum += sourceTracker->LoadProgress() + sourceTracker->RenderProgress();
  const float totalProgress =
      _sourceTrackers.empty() ? 1 : progressSum / (2 * static_cast<float>(_sourceTrackers.size()));
  Log().LogTraceFormat("{0:HH:mm:ss:ffff} Progress is {1}%", CurrentClock().UtcNow(), totalProgress * 100);
  _isCompleted = _isSetupComplete && totalProgress >= 1;
  const bool hasLoadJustCompleted = _isCompleted;  // a listener may change _isCompleted
  OnProgressChanged.Invoke(totalProgress);
  if (hasLoadJustCompleted) OnCompleted.Invoke();
}

void BimDataProgressTracker::RemoveSourceTracker(const std::string& sourceSlug) {
  const auto removedTracker = _sourceTrackers.extract(sourceSlug);
  if (!removedTracker) return;
  removedTracker.mapped()->OnLoadProgressChanged.RemoveListeners(this);
  removedTracker.mapped()->OnRenderProgressChanged.RemoveListeners(this);
  RecalculateProgress();
}

}  // namespace plom
