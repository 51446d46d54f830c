// These classes track the progress while models are loaded: for each source, and in total. Only for the main thread.
#pragma once

#include <map>

#include "BimRecords.h"
#include "MessageHub.h"

namespace plom {

// Messages from the loader and the mesh builders about a node. A node is complete when all its chunks are in the scene,
// or after BimNodeEndedMessage.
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

// Tracks the progress of one source, from 0 to 1: LoadProgress() of the downloads, and RenderProgress() of the chunks
// that are added to the scene.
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
  // Call it after the download of a node, with the number of its chunks that are still to be rendered.
  void SetChunkCount(const std::string& nodeId, int count);
  void ForceComplete(const std::string& nodeId);
  void ReportIssue(const std::string& nodeId);  // also completes the node
  void CancelLoad();

 private:
  struct NodeProgress {
    float LoadProgress = 0;
    float RenderProgress = 0;
    int TotalChunks = 0;
    int RenderedChunks = 0;
  };
  void OnChunkRendered(const std::string& nodeId);
  float MeanNodeProgress(float NodeProgress::*progressMember) const;

  const std::string _sourceSlug;
  std::map<std::string, NodeProgress> _progressByNode;
  float _loadProgress = 0;
  float _renderProgress = 0;
  bool _isLoadCancelled = false;
};

using BimSourceProgressTrackerPtr = std::shared_ptr<BimSourceProgressTracker>;

// Tracks the progress of one load over all its sources. Cancelled sources are left out of the total.
class BimDataProgressTracker : public Subscriber {
 public:
  explicit BimDataProgressTracker(std::shared_ptr<MessageHub> messengerHub);

  Event<const BimSourceViewModel&> OnSourceTrackerAdded;
  Event<float> OnProgressChanged;
  Event<> OnCompleted;  // raised once, after OnProgressChanged with 1

  BimSourceProgressTrackerPtr CreateSourceTracker(const BimSourceViewModel& source,
                                                  const std::vector<BimNodeViewModel>& nodes);
  BimSourceProgressTrackerPtr GetSourceTracker(const std::string& sourceSlug) const;  // nullptr if unknown
  // Call it when each source's list of nodes was loaded or has failed. Before this, only CancelLoad() ends the load.
  void CompleteSetup();
  void CancelLoad();  // cancels all sources
  bool IsCompleted() const { return _isCompleted; }

 private:
  void RecalculateProgress();
  void RemoveSourceTracker(const std::string& sourceSlug);

  const std::shared_ptr<MessageHub> _messengerHub;
  std::map<std::string, BimSourceProgressTrackerPtr> _sourceTrackers;
  bool _isSetupComplete = false;
  bool _isCompleted = false;
};

using BimDataProgressTrackerPtr = std::shared_ptr<BimDataProgressTracker>;

}  // namespace plom
