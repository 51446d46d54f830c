// How far the load of models has come: for each source, and as a whole. Main thread only.
#pragma once

#include <map>

#include "BimRecords.h"
#include "MessageHub.h"

namespace plom {

// What loader and builders tell of a node. A node has ended when its last chunk stands, or when it is told to.
struct BimNodeChunksCountCalculatedMessage {
  std::string NodeId;
  int ChunksCount;
};
struct BimNodeChunkRenderedMessage {
  std::string NodeId;
};
struct BimNodeEndedMessage {
  std::string NodeId;
  bool HasFailed;
};

// Of the nodes of one source. Progress goes from 0 to 1.
class BimSourceProgressTracker : public Subscriber, public std::enable_shared_from_this<BimSourceProgressTracker> {
 public:
  BimSourceProgressTracker(std::string sourceSlug, const std::vector<BimNodeViewModel>& nodes, MessageHub& hub);

  Event<> OnLoadProgressChanged;
  Event<> OnRenderProgressChanged;
  Event<> OnIssueOccured;
  Event<const std::string& /*sourceSlug*/> OnCancelled;

  float LoadProgress() const { return _loadProgress; }
  float RenderProgress() const { return _renderProgress; }
  bool IsLoadCompleted() const { return _loadProgress >= 1; }
  bool IsRenderCompleted() const { return _renderProgress >= 1; }

  void TrackNodeLoadProgress(const std::string& nodeId, float progress);
  void ExpectChunks(const std::string& nodeId, int count);  // it has been fetched, and so many are still to be rendered
  void ForceComplete(const std::string& nodeId);
  void ReportIssue(const std::string& nodeId);  // it is complete then, too
  void CancelLoad();

 private:
  struct NodeProgress {
    float LoadProgress = 0;
    float RenderProgress = 0;
    int TotalChunks = 0;
    int RenderedChunks = 0;
  };
  void TrackRendered(const std::string& nodeId);
  float MeanOf(float NodeProgress::*progress) const;

  const std::string _sourceSlug;
  std::map<std::string, NodeProgress> _nodes;
  float _loadProgress = 0;
  float _renderProgress = 0;
  bool _isCancelled = false;
};

using BimSourceProgressTrackerPtr = std::shared_ptr<BimSourceProgressTracker>;

// Of one load. A cancelled source no longer counts.
class BimDataProgressTracker : public Subscriber {
 public:
  explicit BimDataProgressTracker(std::shared_ptr<MessageHub> messengerHub);

  Event<const BimSourceViewModel&> OnSourceTrackerAdded;
  Event<float> OnProgressChanged;
  Event<> OnCompleted;  // once, after OnProgressChanged has told 1

  BimSourceProgressTrackerPtr CreateSourceTracker(const BimSourceViewModel& source,
                                                  const std::vector<BimNodeViewModel>& nodes);
  BimSourceProgressTrackerPtr GetSourceTracker(const std::string& sourceSlug) const;  // or none
  // Every source has answered: from now on it may be complete.
  void CompleteSetup();
  void CancelLoad();  // of all sources
  bool IsCompleted() const { return _isCompleted; }

 private:
  void RecalculateProgress();
  void RemoveSourceTracker(const std::string& sourceSlug);

  const std::shared_ptr<MessageHub> _messengerHub;
  std::map<std::string, BimSourceProgressTrackerPtr> _sourceTrackers;
  bool _isSetUp = false;
  bool _isCompleted = false;
};

using BimDataProgressTrackerPtr = std::shared_ptr<BimDataProgressTracker>;

}  // namespace plom
