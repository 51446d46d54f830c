// A badge with the number of recordings that are still on the phone, for the active company and team.
#pragma once

#include "Graphics2d.h"
#include "RealityCapturesUploadHistory.h"

namespace plom {

class VideosInHistoryCounter : public Component {
 public:
  Ref<TextGraphic> CountText;
  Ref<SceneObject> Badge;
  void Initialize(std::shared_ptr<IRealityCapturesUploadHistory> history);

 private:
  void ShowCount();
  std::shared_ptr<IRealityCapturesUploadHistory> _uploadHistory;
};

VideosInHistoryCounter& AddVideosInHistoryCounter(SceneObject& button);

}  // namespace plom
